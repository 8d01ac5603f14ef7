#include "db/contact_db.h"

#include "db/rows.h"

namespace db::contact_db {
namespace {

PatientContact row_to_contact(const SQLite::Statement& row) {
  return {.id = value_at<std::int64_t>(row, 0),
          .patient_id = value_at<std::int64_t>(row, 1),
          .contact_role = value_or<std::string>(row, 2, models::contact::roles.front()),
          .name = value_at<std::string>(row, 3),
          .phone = value_or<std::string>(row, 4),
          .email = value_or<std::string>(row, 5),
          .note = value_or<std::string>(row, 6),
          .created_at = value_or(row, 7, base::dates::now())};
}

}  // namespace

Result<ContactDb> ContactDb::open(const std::filesystem::path& file) {
  return attempt([&] {
    ContactDb store(take(open_connection(file)));
    store.connection_->exec(R"(CREATE TABLE IF NOT EXISTS patient_contacts (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    patient_id INTEGER NOT NULL,
    contact_role TEXT NOT NULL DEFAULT 'Angehörige',
    name TEXT NOT NULL,
    phone TEXT DEFAULT '',
    email TEXT DEFAULT '',
    note TEXT DEFAULT '',
    created_at TEXT NOT NULL,
    FOREIGN KEY (patient_id) REFERENCES patients(id)
);)");
    return store;
  });
}

Result<std::vector<PatientContact>> ContactDb::get_by_patient(std::int64_t patient_id) const {
  return attempt([&] {
    return read_rows(query(*connection_,
                           "SELECT id, patient_id, contact_role, name, phone, email, note, created_at "
                           "FROM patient_contacts WHERE patient_id = ?1 ORDER BY contact_role, name",
                           patient_id),
                     row_to_contact);
  });
}

Result<std::int64_t> ContactDb::insert(const PatientContact& contact) {
  return attempt([&] {
    execute(*connection_,
            "INSERT INTO patient_contacts (patient_id, contact_role, name, phone, email, note, created_at) "
            "VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7)",
            contact.patient_id, contact.contact_role, contact.name, contact.phone, contact.email, contact.note,
            contact.created_at);
    return connection_->getLastInsertRowid();
  });
}

Result<> ContactDb::remove(std::int64_t id) {
  return attempt([&] { execute(*connection_, "DELETE FROM patient_contacts WHERE id = ?1", id); });
}

}  // namespace db::contact_db
