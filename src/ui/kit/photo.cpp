#include "ui/kit/photo.h"

#include <unistd.h>

#include "ui/kit/background.h"
#include "ui/look/icons.h"

namespace ui::kit {
namespace {

using Picture = base::Result<Glib::RefPtr<Gdk::Pixbuf>>;

const std::string no_photo =
    icons::svg(R"(<g opacity="0.6"><rect x="2" y="4" width="20" height="16" rx="2" fill="none" stroke="currentColor"/>)"
               R"(<path d="m4 18 5-6 4 4 3-3 4 5z" fill="currentColor"/>)"
               R"(<circle cx="16" cy="9" r="1.6" fill="currentColor"/></g>)");

Picture read_upright(const std::string& file, int size) {
  if (!std::filesystem::is_regular_file(file)) return base::fail("Datei nicht gefunden");
  // For half a picture of a phone, GTK returns nothing and reports no error.
  const auto picture = Gdk::Pixbuf::create_from_file(file, size, size);
  if (!picture) return base::fail("Datei beschädigt");
  return picture->apply_embedded_orientation();
}

}  // namespace

Photo::Photo(int size, const std::string& file) {
  set_pixel_size(size);
  show_file(file);
}

void Photo::show_file(const std::string& file) {
  file_ = file;
  set(icons::icon_texture(no_photo, get_pixel_size(), "#9aa0a8"));
  set_has_tooltip(false);
  if (file.empty()) return;
  background::run(
      *this, [file, size = get_pixel_size()] { return read_upright(file, size); },
      [this, file](const Picture& picture) { show_read(file, picture); });
}

void Photo::show_read(const std::string& file, const Picture& picture) {
  if (file != file_) return;  // another one was chosen meanwhile
  if (picture)
    set(Gdk::Texture::create_for_pixbuf(*picture));
  else
    with_tooltip(*this, "Foto nicht lesbar: " + picture.error().text);
}

base::Result<std::optional<std::filesystem::path>> upright_copy(const std::filesystem::path& picture) {
  Glib::RefPtr<Gdk::Pixbuf> whole;
  try {
    whole = Gdk::Pixbuf::create_from_file(picture.string());
  } catch (const Glib::Error&) {
    return std::nullopt;  // the other program may know more kinds of files, and says what is wrong with this one
  }
  if (!whole) return std::nullopt;
  if (const auto turned = whole->get_option("orientation"); turned.empty() || turned == "1") return std::nullopt;
  std::string copy;
  try {
    close(Glib::file_open_tmp(copy));
    whole->apply_embedded_orientation()->save(copy, "png", {"compression"}, {"1"});
    return copy;
  } catch (const Glib::Error& error) {
    unlink(copy.c_str());
    return base::fail(error.what());
  }
}

}  // namespace ui::kit
