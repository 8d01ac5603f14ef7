#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>

#include <gtkmm.h>

#include "base/result.h"

namespace ui::kit {

// A photograph from a file, fitted into a square. A camera's picture takes long to read, so a worker does that; until
// then, and where there is none, a neutral drawing stands in its place.
class Photo : public Gtk::Image {
 public:
  explicit Photo(int size, const std::string& file = "");
  // `until_read` goes once a worker is done with the file, also where nobody waits for the photo any more.
  void show_file(const std::string& file, std::shared_ptr<void> until_read = nullptr);

 private:
  void show_read(const std::string& file, const base::Result<Glib::RefPtr<Gdk::Pixbuf>>& picture);

  std::string file_;
};

// One of a list's. Reading a phone's takes up to a hundred megabytes, so these are read one after the other, and only
// those that are still shown when their turn comes.
class ListPhoto : public Photo {
 public:
  ListPhoto(int size, const std::string& file);

 private:
  void wait();
  void take_turn();

  std::string unread_;
};

// For programs that do not see how a photograph says that it is turned: an upright copy of it, in full size, which the
// caller removes. Nothing for any other file, which is good as it is. An error for a drawing and for a picture of more
// than 200 megapixels.
base::Result<std::optional<std::filesystem::path>> upright_copy(const std::filesystem::path& picture);

}  // namespace ui::kit
