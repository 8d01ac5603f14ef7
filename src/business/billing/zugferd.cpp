#include "business/billing/zugferd.h"

#include <cmath>
#include <vector>

#include <fmt/format.h>

#include "base/digits.h"
#include "base/numbers.h"
#include "base/text.h"
#include "business/billing/invoice_recipient.h"

namespace business::zugferd {
namespace {

using base::dates::shown;
using models::invoice::Invoice;

// An element as its lines; none for one that is left out, as every empty one is. A tag may carry attributes.
using Xml = std::vector<std::string>;

std::string end_tag(std::string_view tag) { return fmt::format("</{}>", tag.substr(0, tag.find(' '))); }

Xml value(std::string_view tag, std::string_view text) {
  if (base::text::trim(text).empty()) return {};
  return {fmt::format("<{}>{}{}", tag, xml_escape(text), end_tag(tag))};
}

// On one line with its only child.
Xml around(std::string_view tag, const Xml& child) {
  if (child.empty()) return {};
  return {fmt::format("<{}>{}{}", tag, child.front(), end_tag(tag))};
}

Xml group(std::string_view tag, const std::vector<Xml>& children) {
  Xml lines = {fmt::format("<{}>", tag)};
  for (const Xml& child : children) {
    for (const std::string& line : child) lines.push_back("  " + line);
  }
  lines.push_back(end_tag(tag));
  return lines;
}

Xml only_if(bool wanted, Xml element) { return wanted ? std::move(element) : Xml(); }

Xml day(std::string_view tag, base::dates::Date date) {
  return around(
      tag, value(R"(udt:DateTimeString format="102")", base::text::replace_all(base::dates::format(date), "-", "")));
}

// Rounded as the paper prints it. Sums are taken of these, so that they add up for the recipient too.
using Cents = std::int64_t;
Cents cents(double euros) {
  return std::llround(base::numbers::parse<double>(fmt::format("{:.2f}", euros)).value_or(0) * 100);
}

Xml amount(std::string_view tag, Cents sum) {
  return value(tag, fmt::format("{:.2f}", static_cast<double>(sum) / 100));
}

Xml exempt(std::string_view tag) {
  return group(
      tag, {value("ram:TypeCode", "VAT"), value("ram:CategoryCode", "E"), value("ram:RateApplicablePercent", "0.00")});
}

struct CiiLine {
  std::size_t line_id;
  std::string name;
  std::string description;
  Cents amount;
};

std::vector<CiiLine> lines_of(const Invoice& invoice) {
  const std::string unnamed = "Pflegeleistungen";
  if (invoice.items.empty())
    return {{1, unnamed,
             fmt::format("Abrechnungszeitraum {} bis {}", shown(invoice.period_start), shown(invoice.last_day())),
             cents(invoice.total_amount)}};
  std::vector<CiiLine> lines;
  for (const auto& item : invoice.items)
    lines.push_back({lines.size() + 1, base::text::trim(item.service_type).empty() ? unnamed : item.service_type,
                     fmt::format("Leistungsdatum {}, Dauer {} min", shown(item.service_date), item.duration_minutes),
                     cents(item.amount)});
  return lines;
}

Xml line_item(const CiiLine& line) {
  return group(
      "ram:IncludedSupplyChainTradeLineItem",
      {group("ram:AssociatedDocumentLineDocument", {value("ram:LineID", fmt::to_string(line.line_id))}),
       group("ram:SpecifiedTradeProduct", {value("ram:Name", line.name), value("ram:Description", line.description)}),
       group("ram:SpecifiedLineTradeAgreement",
             {group("ram:NetPriceProductTradePrice",
                    {amount("ram:ChargeAmount", line.amount), value(R"(ram:BasisQuantity unitCode="C62")", "1")})}),
       group("ram:SpecifiedLineTradeDelivery", {value(R"(ram:BilledQuantity unitCode="C62")", "1")}),
       group("ram:SpecifiedLineTradeSettlement",
             {exempt("ram:ApplicableTradeTax"), around("ram:SpecifiedTradeSettlementLineMonetarySummation",
                                                       amount("ram:LineTotalAmount", line.amount))})});
}

Xml address(const std::string& street, const std::string& postal_code, const std::string& city) {
  return group("ram:PostalTradeAddress", {value("ram:PostcodeCode", postal_code), value("ram:LineOne", street),
                                          value("ram:CityName", city), value("ram:CountryID", "DE")});
}

Xml parties(const ZugferdSeller& seller, const ZugferdBuyer& buyer) {
  const std::string& seller_id = seller.care_institution_id.empty() ? seller.tax_id : seller.care_institution_id;
  const Xml tax_number = around("ram:SpecifiedTaxRegistration", value(R"(ram:ID schemeID="FC")", seller.tax_id));
  return group(
      "ram:ApplicableHeaderTradeAgreement",
      {group("ram:SellerTradeParty", {value("ram:ID", seller_id), value("ram:Name", seller.name),
                                      address(seller.street_line(), seller.postal_code, seller.city), tax_number}),
       group("ram:BuyerTradeParty",
             {value("ram:Name", base::text::trim(buyer.name).empty() ? "Rechnungsempfänger" : buyer.name),
              address(buyer.street, buyer.postal_code, buyer.city)})});
}

Xml payment_means(const ZugferdSeller& seller) {
  const std::string iban = base::digits::without_blanks(seller.iban);
  return only_if(!iban.empty(), group("ram:SpecifiedTradeSettlementPaymentMeans",
                                      {value("ram:TypeCode", "58"),
                                       group("ram:PayeePartyCreditorFinancialAccount", {value("ram:IBANID", iban)})}));
}

// What is added to the lines to make the total; less than nothing for an allowance.
Xml adjustment(const Invoice& invoice, Cents difference) {
  return only_if(difference != 0,
                 group("ram:SpecifiedTradeAllowanceCharge",
                       {group("ram:ChargeIndicator", {value("udt:Indicator", difference < 0 ? "false" : "true")}),
                        amount("ram:ActualAmount", std::abs(difference)),
                        value("ram:Reason", invoice.reason_for(static_cast<double>(difference))),
                        exempt("ram:CategoryTradeTax")}));
}

Xml settlement(const Invoice& invoice, const ZugferdSeller& seller, Cents lines) {
  const Cents total = cents(invoice.total_amount);
  return group("ram:ApplicableHeaderTradeSettlement",
               {value("ram:InvoiceCurrencyCode", "EUR"), payment_means(seller),
                group("ram:ApplicableTradeTax",
                      {amount("ram:CalculatedAmount", 0), value("ram:TypeCode", "VAT"),
                       value("ram:ExemptionReason", company::tax_exemption), amount("ram:BasisAmount", total),
                       value("ram:CategoryCode", "E"), value("ram:RateApplicablePercent", "0.00")}),
                adjustment(invoice, total - lines),
                group("ram:SpecifiedTradePaymentTerms", {value("ram:Description", "Zahlbar innerhalb von 14 Tagen")}),
                group("ram:SpecifiedTradeSettlementHeaderMonetarySummation",
                      {amount("ram:LineTotalAmount", lines),
                       only_if(lines < total, amount("ram:ChargeTotalAmount", total - lines)),
                       only_if(lines > total, amount("ram:AllowanceTotalAmount", lines - total)),
                       amount("ram:TaxBasisTotalAmount", total), amount(R"(ram:TaxTotalAmount currencyID="EUR")", 0),
                       amount("ram:GrandTotalAmount", total), amount("ram:DuePayableAmount", total)})});
}

}  // namespace

ZugferdBuyer ZugferdBuyer::of(const std::optional<models::patient::Patient>& patient) {
  if (!patient) return {};
  const auto [company, street, postal_code, city] = invoice_recipient::recipient_of(*patient);
  return {company.empty() ? patient->last_name + " " + patient->first_name : company, street, postal_code, city};
}

std::string xml_escape(std::string_view text) {
  std::string writable = base::text::valid(text);
  for (const char* no_character : {"\uFFFE", "\uFFFF"})
    writable = base::text::replace_all(std::move(writable), no_character, "");
  std::erase_if(writable, [](unsigned char byte) {
    return byte == 0x7F || (byte < ' ' && byte != '\t' && byte != '\n' && byte != '\r');
  });
  return base::text::escape_xml(writable);
}

std::string build_cii_xml(const Invoice& invoice, const ZugferdSeller& seller, const ZugferdBuyer& buyer) {
  std::vector<Xml> transaction;
  Cents sum = 0;
  for (const CiiLine& line : lines_of(invoice)) {
    transaction.push_back(line_item(line));
    sum += line.amount;
  }
  transaction.push_back(parties(seller, buyer));
  transaction.push_back(
      group("ram:ApplicableHeaderTradeDelivery",
            {group("ram:ActualDeliverySupplyChainEvent", {day("ram:OccurrenceDateTime", invoice.last_day())})}));
  transaction.push_back(settlement(invoice, seller, sum));

  const Xml document = group(
      R"(rsm:CrossIndustryInvoice xmlns:rsm="urn:un:unece:uncefact:data:standard:CrossIndustryInvoice:100")"
      R"( xmlns:qdt="urn:un:unece:uncefact:data:standard:QualifiedDataType:100")"
      R"( xmlns:ram="urn:un:unece:uncefact:data:standard:ReusableAggregateBusinessInformationEntity:100")"
      R"( xmlns:udt="urn:un:unece:uncefact:data:standard:UnqualifiedDataType:100")",
      {group("rsm:ExchangedDocumentContext",
             {group("ram:BusinessProcessSpecifiedDocumentContextParameter", {value("ram:ID", "A1")}),
              group("ram:GuidelineSpecifiedDocumentContextParameter", {value("ram:ID", "urn:cen.eu:en16931:2017")})}),
       group("rsm:ExchangedDocument", {value("ram:ID", invoice.shown_number()), value("ram:TypeCode", "380"),
                                       day("ram:IssueDateTime", invoice.created_on())}),
       group("rsm:SupplyChainTradeTransaction", transaction)});
  return "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n" + base::text::join(document, "\n") + "\n";
}

}  // namespace business::zugferd
