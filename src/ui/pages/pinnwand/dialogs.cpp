#include "ui/pages/pinnwand/dialogs.h"

#include "sync/notice_board.h"
#include "ui/kit/excerpt.h"
#include "ui/kit/kit.h"
#include "ui/look/drawings.h"
#include "ui/pages/pinnwand/categories.h"

using namespace ui::kit;
using syncing::pinnwand_api::ServerPost;

namespace ui::pinnwand {
namespace {

class EntryForm : public FormWindow {
 public:
  EntryForm(Gtk::Widget* owner, const std::string& category)
      : FormWindow(owner, "Neuen Eintrag erstellen", "Speichern", {520}) {
    Choices<std::string> choices = {{"", "Bitte wählen …"}};
    for (const Category& one : categories()) choices.emplace_back(one.id, one.label);
    category_.offer(choices);
    category_.select(category);
    request_.set_group(offer_);
    offer_.set_active();
    add({styled(row({offer_, request_}, Gap::none), "linked")});
    add_fields(
        {{"Kategorie", category_}, {"Titel *", title_}, {"Beschreibung", description_}, {"Ort / PLZ *", location_}});
    add({framed("Kontaktdaten (optional)", {name_, email_, phone_, website_})});
    // An entry without a category stands in no list, so the keyboard does not begin behind that choice.
    category.empty() ? set_focus(category_) : set_focus(title_);
  }

 private:
  Result<> store() override {
    return syncing::notice_board::write_entry({.type = request_.get_active() ? "suche" : "biete",
                                               .category = take(category_.value()),
                                               .title = title_.typed(),
                                               .description = description_.typed(),
                                               .location = location_.typed(),
                                               .contact_name = name_.typed(),
                                               .contact_email = email_.typed(),
                                               .contact_phone = phone_.typed(),
                                               .contact_website = website_.typed()});
  }

  Gtk::ToggleButton offer_{"Biete an"}, request_{"Suche"};
  Choice<std::string> category_;
  TextField title_{"Titel / Bezeichnung"}, location_{"Ort / PLZ, z. B. 12345 Musterstadt"};
  NoteField description_{3};
  TextField name_{"Name / Einrichtung *"}, email_{"E-Mail"}, phone_{"Telefon"}, website_{"Webseite"};
};

class PublishForm : public FormWindow {
 public:
  PublishForm(Gtk::Widget* owner, std::size_t unsent, const std::string& question,
              sigc::slot<void(const std::string&)> submit)
      : FormWindow(owner, "Auf Server veröffentlichen", "Einreichen") {
    add({hint(fmt::format("{} lokal neuer Einträge werden an {} eingereicht. Sie erscheinen auf der Webseite, sobald "
                          "sie freigegeben sind.",
                          unsent, syncing::pinnwand_api::server_url())),
         text(rich("<b>Spam-Schutz:</b> {}", excerpt(question, 300, 3))), answer_});
    signal_stored().connect([this, submit] { submit(answer_.trimmed()); });
    set_focus(answer_);
  }

 private:
  Result<> store() override {
    if (answer_.trimmed().empty()) return fail("");
    return {};
  }

  TextField answer_{"Ergebnis"};
};

class ModerationDialog : public Dialog {
 public:
  ModerationDialog(Gtk::Widget& page, StatusLine& status, std::vector<ServerPost> pending)
      : Dialog(&page, "Moderation – Einträge freigeben", {560}), page_(page), page_status_(status) {
    posts_.set_size_request(-1, 280);
    add({hint("Diese Einträge warten auf Freigabe. Freigegebene Einträge erscheinen auf der öffentlichen Pinnwand."),
         posts_});
    add_last_line(refusal_);
    add_buttons({close_});
    set_focus(close_);  // on the first post's tick, one Enter too many would publish it unread
    posts_.fill(std::move(pending), "");
  }

 private:
  Item card(const ServerPost& post) {
    const Text facts = fmt::format("[{}] {} · {} · {}", post.type == "suche" ? "SUCHE" : "BIETE",
                                   excerpt(post.category), excerpt(post.location), excerpt(post.id));
    return row({wide(column({text(bold(excerpt(post.title))), hint(small(facts))}, Gap::none)),
                icon_button(drawings::tick, "Eintrag freigeben", on(&ModerationDialog::decide, post.id, true)),
                icon_button(drawings::cross, "Eintrag ablehnen", on(&ModerationDialog::decide, post.id, false))});
  }

  static void report(StatusLine& status, const std::string& id, bool approved, const Result<>& outcome) {
    if (!outcome)
      status.failed((approved ? "Freigabe fehlgeschlagen: " : "Ablehnen fehlgeschlagen: ") + outcome.error().text);
    else if (approved)
      status.done(excerpt(id) + " freigegeben");
    else
      status.warn(excerpt(id) + " abgelehnt");
  }

  void decide(const std::string& id, bool approved) {
    refusal_.set_opacity(0);  // cleared, it would give its room to the list, and the last entries would move
    const sigc::slot<void(const Result<>&)> while_open = on(&ModerationDialog::decided, id, approved);
    background::run(
        page_, {{posts_}},
        [id, approved] { return syncing::pinnwand_api::moderate(id, approved ? "approve" : "reject"); },
        [&status = page_status_, id, approved, while_open](const Result<>& outcome) {
          report(status, id, approved, outcome);
          while_open(outcome);
        });
  }

  void decided(const std::string& id, bool approved, const Result<>& outcome) {
    posts_.rest();
    refusal_.set_opacity(1);
    // The dialog may cover the page's line, and a row that stays needs its reason.
    if (!outcome) return report(refusal_, id, approved, outcome);
    refusal_.clear();
    std::vector<ServerPost> left = posts_.records();
    std::erase_if(left, [&](const ServerPost& post) { return post.id == id; });
    set_focus(close_);  // or it would go to the next post's tick, also from a cross
    posts_.fill(std::move(left), "");
  }

  Gtk::Widget& page_;
  StatusLine& page_status_;
  StatusLine refusal_;  // below the entries: if it moved them, the next click would publish a neighbour
  Button& close_ = close_button();
  CardList<ServerPost> posts_{on(&ModerationDialog::card)};
};

}  // namespace

FormWindow& show_pinnwand_modal(Gtk::Widget& page, const std::string& category) {
  return windows::open<EntryForm>(&page, category);
}

void show_publish_dialog(Gtk::Widget& page, std::size_t unsent, const std::string& question,
                         sigc::slot<void(const std::string&)> submit) {
  windows::open<PublishForm>(&page, unsent, question, std::move(submit));
}

void show_moderation_dialog(Gtk::Widget& page, StatusLine& status, std::vector<ServerPost> pending) {
  windows::open<ModerationDialog>(page, status, std::move(pending));
}

}  // namespace ui::pinnwand
