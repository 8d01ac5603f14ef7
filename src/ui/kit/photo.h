#pragma once

#include <filesystem>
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
  void show_file(const std::string& file);

 private:
  void show_read(const std::string& file, const base::Result<Glib::RefPtr<Gdk::Pixbuf>>& picture);

  std::string file_;
};

// For programs that do not see how a photograph says that it is turned: an upright copy of it, in full size, which the
// caller removes. Nothing for any other file, which is good as it is. An error for a drawing and for a picture of more
// than 200 megapixels.
base::Result<std::optional<std::filesystem::path>> upright_copy(const std::filesystem::path& picture);

}  // namespace ui::kit
