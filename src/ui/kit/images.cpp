#include "ui/kit/images.h"

#include <algorithm>
#include <filesystem>
#include <optional>
#include <vector>

#include "ui/look/icons.h"
#include "ui/look/styles.h"

namespace fs = std::filesystem;

namespace ui::utils {
namespace {

void fill(Gtk::Image& image, const std::string& path, int size) {
  try {
    const auto picture = Gdk::Pixbuf::create_from_file(path);
    const double width = picture->get_width(), height = picture->get_height();
    const bool upright = width < height;
    const int shown_width = upright ? std::max(1, static_cast<int>(width * size / height)) : size;
    const int shown_height = upright ? size : std::max(1, static_cast<int>(height * size / width));
    image.set(
        Gdk::Texture::create_for_pixbuf(picture->scale_simple(shown_width, shown_height, Gdk::InterpType::BILINEAR)));
  } catch (const Glib::Error&) {
    // The place stays empty: a damaged picture is no reason to trouble anybody.
  }
}

// A file that belongs to the program: beside the executable, in the folder above, or in the data folder.
std::optional<fs::path> resolve_asset(const std::string& name) {
  std::error_code unknown;
  const fs::path folder = fs::read_symlink("/proc/self/exe", unknown).parent_path();
  std::vector<fs::path> places;
  if (!folder.empty()) places = {folder / name, folder.parent_path() / name};
  places.emplace_back(name);
  for (const fs::path& place : places)
    if (fs::is_regular_file(place, unknown)) return place;
  return std::nullopt;
}

}  // namespace

Gtk::Image* load_image(const std::string& name, int size) {
  const auto path = resolve_asset(name);
  if (!path) return nullptr;
  auto* image = Gtk::make_managed<Gtk::Image>();
  image->set_pixel_size(size);
  Glib::signal_timeout().connect_once(
      sigc::track_object([image, file = path->string(), size] { fill(*image, file, size); }, *image), 1);
  return image;
}

Gtk::Image* load_logo_image(int size) {
  for (const char* name : {"webpage/assets/favicon.svg", "webpage/assets/Kestrowandelin-Logo-icon.png"})
    if (Gtk::Image* image = load_image(name, size)) return image;
  return icons::icon(styles::logo, size, "");
}

}  // namespace ui::utils
