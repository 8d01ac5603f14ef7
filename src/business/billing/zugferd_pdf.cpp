#include "business/billing/zugferd_pdf.h"

#include <fmt/format.h>
#include <lcms2.h>
#include <zlib.h>

#define POINTERHOLDER_TRANSITION 4  // qpdf without its outdated pointer class
#include <qpdf/QPDF.hh>
#include <qpdf/QPDFWriter.hh>
#include <qpdf/QUtil.hh>

#include "base/files.h"
#include "base/text.h"
#include "business/billing/pdf_invoice.h"
#include "business/billing/zugferd.h"
#include "db/patient_db.h"

namespace business::zugferd_pdf {
namespace {

using Object = QPDFObjectHandle;
using base::take;

constexpr char attachment_name[] = "factur-x.xml";
constexpr char producer[] = "kestrowandelin";

std::string xmp_packet(const std::string& title) {
  const auto property = [](const char* name, const char* description) {
    return fmt::format(R"(
                <rdf:li rdf:parseType="Resource">
                  <pdfaProperty:name>{}</pdfaProperty:name>
                  <pdfaProperty:valueType>Text</pdfaProperty:valueType>
                  <pdfaProperty:category>external</pdfaProperty:category>
                  <pdfaProperty:description>{}</pdfaProperty:description>
                </rdf:li>)",
                       name, description);
  };
  const std::string properties =
      property("DocumentType", "Dokumenttyp der eingebetteten XML-Datei (INVOICE)") +
      property("DocumentFileName", "Filename of the embedded XML invoice file (factur-x.xml)") +
      property("Version", "Version of the Factur-X extension schema (1.0)") +
      property("ConformanceLevel", "Conformance level / profile of the embedded XML (EN 16931)");
  return fmt::format(R"(<?xpacket begin="" id="W5M0MpCehiHzreSzNTczkc9d"?>
<x:xmpmeta xmlns:x="adobe:ns:meta/">
  <rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#">
    <rdf:Description rdf:about="" xmlns:pdfaid="http://www.aiim.org/pdfa/ns/id/">
      <pdfaid:part>3</pdfaid:part>
      <pdfaid:conformance>B</pdfaid:conformance>
    </rdf:Description>
    <rdf:Description rdf:about="" xmlns:dc="http://purl.org/dc/elements/1.1/">
      <dc:title><rdf:Alt><rdf:li xml:lang="x-default">{title}</rdf:li></rdf:Alt></dc:title>
      <dc:creator><rdf:Seq><rdf:li>{producer}</rdf:li></rdf:Seq></dc:creator>
    </rdf:Description>
    <rdf:Description rdf:about="" xmlns:pdf="http://ns.adobe.com/pdf/1.3/">
      <pdf:Producer>{producer}</pdf:Producer>
    </rdf:Description>
    <rdf:Description rdf:about=""
        xmlns:pdfaExtension="http://www.aiim.org/pdfa/ns/extension/"
        xmlns:pdfaSchema="http://www.aiim.org/pdfa/ns/schema#"
        xmlns:pdfaProperty="http://www.aiim.org/pdfa/ns/property#">
      <pdfaExtension:schemas>
        <rdf:Bag>
          <rdf:li rdf:parseType="Resource">
            <pdfaSchema:schema>Factur-X PDFA Extension Schema</pdfaSchema:schema>
            <pdfaSchema:namespaceURI>{fx}</pdfaSchema:namespaceURI>
            <pdfaSchema:prefix>fx</pdfaSchema:prefix>
            <pdfaSchema:property>
              <rdf:Seq>{properties}
              </rdf:Seq>
            </pdfaSchema:property>
          </rdf:li>
        </rdf:Bag>
      </pdfaExtension:schemas>
    </rdf:Description>
    <rdf:Description rdf:about="" xmlns:fx="{fx}">
      <fx:DocumentType>INVOICE</fx:DocumentType>
      <fx:DocumentFileName>{attachment}</fx:DocumentFileName>
      <fx:Version>1.0</fx:Version>
      <fx:ConformanceLevel>EN 16931</fx:ConformanceLevel>
    </rdf:Description>
  </rdf:RDF>
</x:xmpmeta>
<?xpacket end="w"?>)",
                     fmt::arg("title", zugferd::xml_escape(title)), fmt::arg("producer", producer),
                     fmt::arg("fx", "urn:factur-x:pdfa:CrossIndustryDocument:invoice:1p0#"),
                     fmt::arg("properties", properties), fmt::arg("attachment", attachment_name));
}

Object stream(QPDF& document, const std::string& dictionary, const std::string& bytes) {
  Object added = Object::newStream(&document);
  added.replaceDict(Object::parse(dictionary));
  added.replaceStreamData(bytes, Object::newNull(), Object::newNull());
  return added;
}

void attach(QPDF& document, const std::string& xml) {
  const std::string stamp = base::text::replace_all(base::dates::stamp(base::dates::now()), "_", "");
  const Object content =
      stream(document, "<< /Type /EmbeddedFile /Subtype /text#2Fxml /Params << /ModDate (D:" + stamp + ") >> >>", xml);
  Object file = document.makeIndirectObject(Object::parse(
      "<< /Type /Filespec /AFRelationship /Alternative /Desc (ZUGFeRD elektronische Rechnung (EN 16931)) >>"));
  file.replaceKey("/F", Object::newString(attachment_name));
  file.replaceKey("/UF", Object::newString(QUtil::utf8_to_utf16(attachment_name)));
  file.replaceKey("/EF", Object::newDictionary({{"/F", content}, {"/UF", content}}));

  const Object names = Object::newArray(std::vector{Object::newString(attachment_name), file});
  document.getRoot().replaceKey("/AF", Object::newArray(std::vector{file}));
  document.getRoot().replaceKey(
      "/Names", Object::newDictionary({{"/EmbeddedFiles", Object::newDictionary({{"/Names", names}})}}));
}

// Both places that describe the file must say the same.
void describe(QPDF& document, const std::string& title) {
  document.getRoot().replaceKey("/Metadata",
                                stream(document, "<< /Type /Metadata /Subtype /XML >>", xmp_packet(title)));
  const Object information = Object::newDictionary({{"/Title", Object::newUnicodeString(title)},
                                                    {"/Author", Object::newString(producer)},
                                                    {"/Producer", Object::newString(producer)}});
  document.getTrailer().replaceKey("/Info", document.makeIndirectObject(information));
}

std::string srgb_profile() {
  const std::unique_ptr<void, decltype(&cmsCloseProfile)> profile(cmsCreate_sRGBProfile(), cmsCloseProfile);
  cmsUInt32Number size = 0;
  if (!profile || !cmsSaveProfileToMem(profile.get(), nullptr, &size)) throw base::Failure({"Das Farbprofil fehlt."});
  std::string bytes(size, '\0');
  cmsSaveProfileToMem(profile.get(), bytes.data(), &size);
  return bytes;
}

// An archive's reader may guess nothing: neither what the colours mean, nor which glyph a number stands for.
void leave_nothing_open(QPDF& document) {
  Object intent = Object::parse("<< /Type /OutputIntent /S /GTS_PDFA1 /OutputConditionIdentifier (sRGB) >>");
  intent.replaceKey("/DestOutputProfile", stream(document, "<< /N 3 >>", srgb_profile()));
  document.getRoot().replaceKey("/OutputIntents", Object::newArray(std::vector{intent}));
  for (Object& object : document.getAllObjects()) {
    if (object.isDictionaryOfType("/Font", "/CIDFontType2"))
      object.replaceKey("/CIDToGIDMap", Object::newName("/Identity"));
  }
}

// The same invoice is the same document, whenever it is written.
void identify(QPDF& document, const std::string& xml) {
  const auto checksum = static_cast<std::uint32_t>(crc32_z(0, reinterpret_cast<const Bytef*>(xml.data()), xml.size()));
  const Object id = Object::newString(fmt::format("{:08X}{:08X}", checksum, ~checksum));
  document.getTrailer().replaceKey("/ID", Object::newArray(std::vector{id, id}));
}

std::string written(QPDF& document) {
  QPDFWriter writer(document);
  writer.setOutputMemory();
  writer.forcePDFVersion("1.7");
  writer.setStreamDataMode(qpdf_s_preserve);
  writer.setNewlineBeforeEndstream(true);
  writer.write();
  const auto buffer = writer.getBufferSharedPointer();
  return {reinterpret_cast<const char*>(buffer->getBuffer()), buffer->getSize()};
}

// The value of one step, whose failure ends the run and says which step it was.
template <class Value>
Value step(const std::string& what, base::Result<Value> result) {
  return take(std::move(result), what + " fehlgeschlagen: ");
}

}  // namespace

base::Result<> generate_zugferd_invoice_pdf(const models::invoice::Invoice& invoice, const company::Company& seller,
                                            const std::filesystem::path& file) {
  return db::attempt([&] {
    const auto patients = step("Patientendatenbank öffnen", db::patient_db::PatientDb::open());
    const auto patient =
        step(fmt::format("Patient {} laden", invoice.patient_id), patients.get_by_id(invoice.patient_id));
    const std::string xml = zugferd::build_cii_xml(invoice, seller, zugferd::ZugferdBuyer::of(patient));
    const std::string visible = step("Rechnungs-PDF erzeugen", pdf_invoice::generate_invoice_pdf(invoice, seller));

    QPDF document;
    step("PDF laden", db::attempt([&] { document.processMemoryFile("Rechnung", visible.data(), visible.size()); }));
    const std::string whole = step("PDF schreiben", db::attempt([&] {
                                     attach(document, xml);
                                     describe(document, "Rechnung " + invoice.shown_number());
                                     leave_nothing_open(document);
                                     identify(document, xml);
                                     return written(document);
                                   }));
    step("ZUGFeRD-PDF schreiben", base::files::write(file, whole));
  });
}

}  // namespace business::zugferd_pdf
