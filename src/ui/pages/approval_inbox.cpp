#include "ui/pages/approval_inbox.h"

#include "business/admin/approval_apply.h"
#include "business/admin/approval_texts.h"
#include "ui/kit/kit.h"

using namespace ui::kit;
using namespace db::approval_queue_db;
namespace texts = business::approval_texts;

namespace ui::approval_inbox {
namespace {

constexpr std::size_t most_listed = 200;

Text badge(const std::string& status) {
  constexpr const char* known[][3] = {{"pending", "#FFB000", "[offen]"},
                                      {"approved", "#2e7d32", "[freigegeben]"},
                                      {"rejected", "#c62828", "[abgelehnt]"},
                                      {"applied", "#1a73e8", "[angewendet]"},
                                      {"failed", "#c62828", "[fehler]"}};
  for (const auto& [stored, color, label] : known)
    if (status == stored) return tag(color, label);
  return tag("#888888", "[" + status + "]");
}

class ApprovalsPage : public Page {
 public:
  ApprovalsPage()
      : Page("Genehmigungen",
             "Vorschläge von KI-Agenten (MCP) und manuell angelegte Anträge. Erst nach Freigabe (Approve) + Anwenden "
             "(Apply) wird etwas geschrieben — DTA-Übermittlungen stoppen beim gestagten Paket und werden hier nie "
             "versendet.") {
    items_.make_selectable();
    items_.signal_selected().connect(on(&ApprovalsPage::show_details));
    details_.set_vexpand(false);
    add({row({wanted_status_.on_change(on(&ApprovalsPage::refill)), wanted_kind_.on_change(on(&ApprovalsPage::refill)),
              refresh_button(on(&ApprovalsPage::refill)), count_}),
         status_, items_, details_});
  }

  void refill() override {
    const std::string status = *wanted_status_.chosen();
    const std::optional<ApprovalKind> kind = *wanted_kind_.chosen();
    items_.fill(with_store(&ApprovalQueueDb::list, status, kind, most_listed), "Keine Anträge in der Auswahl.");
    const std::int64_t pending = with_store(&ApprovalQueueDb::pending_count, std::nullopt).value_or(0);
    const bool filtered = pending > 0 && (status != "all" || kind);
    count_.set(fmt::format("{} Anträge{} · {} offen insgesamt", items_.records().size(), filtered ? " (gefiltert)" : "",
                           pending));
    show_details();
  }

 private:
  Item card(const ApprovalItem& item) {
    Items beside;
    if (const auto problems = texts::problems(item))
      beside.push_back(text(colored("#FFB000", fmt::format("⚠ {} Problem(e)", *problems))).one_line());
    if (item.status == "pending") {
      beside.push_back(button("✓ Freigeben", on(&ApprovalsPage::decide, item.id, true)));
      beside.push_back(button("✗ Ablehnen", on(&ApprovalsPage::decide, item.id, false)));
    } else if (item.status == "approved") {
      beside.push_back(button("▶ Anwenden", on(&ApprovalsPage::apply, item.id)));
    } else if (item.status == "failed" && item.applied_result) {
      beside.push_back(text(colored("#c62828", *item.applied_result)).one_line());
    }
    const std::string patient = texts::patient_text(item);
    return row({wide(text(rich("<b>#{} · {}</b> {} — {}\n{}", item.id, texts::kind_label(item), badge(item.status),
                               item.summary + (patient.empty() ? "" : "\n" + patient),
                               small(texts::origin_text(item) + "\n" + item.created_at)))),
                at_top(row(beside))});
  }

  void show_details() {
    const ApprovalItem* item = items_.selected();
    details_.set(item ? texts::details(*item) : "(Antrag wählen, um Details + Payload zu sehen)");
  }

  void decide(std::int64_t id, bool approve) {
    status_.report(with_store(&ApprovalQueueDb::decide, id, approve));
    items_.keep_order();
    refill();
  }

  void apply(std::int64_t id) {
    background::run(
        *this, {{items_}, &status_, "Antrag wird angewendet…"},
        [id] { return business::approval_apply::apply_one(id); },
        [this, id](const Result<std::string>& outcome) {
          items_.keep_order();
          refill();
          const std::string item = fmt::format("#{} → ", id);
          status_.report(outcome, item + outcome.value_or(""), item);
        });
  }

  Choice<std::string> wanted_status_{{{"pending", "Offen (pending)"},
                                      {"approved", "Freigegeben (approved)"},
                                      {"rejected", "Abgelehnt (rejected)"},
                                      {"applied", "Angewendet (applied)"},
                                      {"failed", "Fehler (failed)"},
                                      {"all", "Alle (all)"}}};
  Choice<std::optional<ApprovalKind>> wanted_kind_{{{std::nullopt, "Alle Typen"},
                                                    {ApprovalKind::Service, "Pflegeleistung (service)"},
                                                    {ApprovalKind::Invoice, "Rechnung (invoice)"},
                                                    {ApprovalKind::Billing, "DTA/KIM (billing)"}}};
  Label count_;
  StatusLine status_;
  CardList<ApprovalItem> items_{on(&ApprovalsPage::card)};
  Output details_{11};
};

}  // namespace

Page* create_approval_inbox_page(const app_state::AppState&) { return &make<ApprovalsPage>(); }

}  // namespace ui::approval_inbox
