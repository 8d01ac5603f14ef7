#include "ui/kit/images.h"

#include <algorithm>
#include <filesystem>
#include <optional>
#include <vector>

#include "ui/look/icons.h"

namespace fs = std::filesystem;

namespace ui::utils {
namespace {

constexpr char logo[] = R"svg(<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 64 64">
<defs><linearGradient id="fg" x1="0%" y1="0%" x2="100%" y2="100%">
<stop offset="0%" stop-color="#00f0ff"/><stop offset="100%" stop-color="#ff003c"/></linearGradient></defs>
<!-- Shield outline -->
<path d="M32 4L8 16v12c0 16 10 30 24 32 14-2 24-16 24-32V16L32 4z" fill="none" stroke="url(#fg)" stroke-width="3"/>
<!-- Cross / care symbol -->
<path d="M32 20v14M25 27h14" stroke="#00f0ff" stroke-width="3.5" stroke-linecap="round"/>
<!-- Pulse line -->
<path d="M18 34l6-4 4 8 4-12 4 8 4-4 6 4" fill="none" stroke="#ff003c" stroke-width="2" stroke-linecap="round"/>
</svg>)svg";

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
  return icons::icon(logo, size, "");
}

}  // namespace ui::utils
