#include "ui/kit/photo.h"

#include <unistd.h>

#include <algorithm>
#include <deque>
#include <fstream>
#include <utility>

#include "base/files.h"
#include "ui/kit/background.h"
#include "ui/look/icons.h"

namespace ui::kit {
namespace {

using Picture = base::Result<Glib::RefPtr<Gdk::Pixbuf>>;

const std::string no_photo =
    icons::svg(R"(<g opacity="0.6"><rect x="2" y="4" width="20" height="16" rx="2" fill="none" stroke="currentColor"/>)"
               R"(<path d="m4 18 5-6 4 4 3-3 4 5z" fill="currentColor"/>)"
               R"(<circle cx="16" cy="9" r="1.6" fill="currentColor"/></g>)");

constexpr std::uint64_t most_pixels = 200'000'000;  // as many as the best phones take

// A phone's HEIF picture names the size of the whole, and of each part. GdkPixbuf would decode it all to tell.
std::uint64_t pixels_in_heif(const std::string& file) {
  constexpr std::string_view before_size("\0\0\0\x14ispe\0\0\0\0", 12);
  const std::string bytes = base::files::read(file).value_or("");
  std::uint64_t most = 0;
  for (std::size_t at = 0; (at = bytes.find(before_size, at)) != bytes.npos; ++at) {
    std::uint32_t sides[2] = {};
    bytes.copy(reinterpret_cast<char*>(sides), sizeof sides, at + before_size.size());
    most = std::max(most, std::uint64_t{GUINT32_FROM_BE(sides[0])} * GUINT32_FROM_BE(sides[1]));
  }
  return most;
}

std::uint64_t pixels_in(const std::string& file) {
  int width = 0, height = 0;
  if (!gdk_pixbuf_get_file_info(file.c_str(), &width, &height)) return 0;
  return static_cast<std::uint64_t>(width) * static_cast<std::uint64_t>(height);
}

// Whether GdkPixbuf knows such pictures, by the same rules as itself: the name counts only where the contents say
// little. To be asked before it reads the file, since a small one can fill the memory, and a drawing may compute for
// ever, even while GdkPixbuf looks for its size.
base::Result<bool> is_photo(const std::string& file) {
  std::string beginning(4096, '\0');
  std::ifstream stream(file, std::ios::binary);
  stream.read(beginning.data(), static_cast<std::streamsize>(beginning.size()));
  beginning.resize(static_cast<std::size_t>(stream.gcount()));
  if (beginning.empty()) return true;  // GdkPixbuf says why

  bool uncertain = false;
  Glib::ustring type = Gio::content_type_guess("", beginning, uncertain);
  if (uncertain || type == "text/plain" || type == "application/gzip")
    type = Gio::content_type_guess(file, beginning, uncertain);

  const auto kinds = Gdk::Pixbuf::get_formats();
  const auto kind = std::ranges::find_if(kinds, [&](const Gdk::PixbufFormat& each) {
    const auto types = each.get_mime_types();
    return std::ranges::any_of(types, [&](const auto& its) { return Gio::content_type_is_a(type, its); });
  });
  if (kind == kinds.end()) return false;
  // The last two can hold a picture of any other kind.
  if (kind->is_scalable() || kind->get_name() == "icns" || kind->get_name() == "qtif")
    return base::fail("Die Datei ist eine Zeichnung, kein Foto.");
  const bool is_heif = beginning.find("ftyp") == 4;
  if ((is_heif ? pixels_in_heif(file) : pixels_in(file)) > most_pixels)
    return base::fail("Das Bild hat mehr als 200 Megapixel.");
  return true;
}

Picture read_upright(const std::string& file, int size) {
  if (!std::filesystem::is_regular_file(file)) return base::fail("Datei nicht gefunden");
  if (!base::take(is_photo(file))) return base::fail("Unbekanntes Bildformat");
  // For half a picture of a phone, GTK returns nothing and reports no error.
  const auto picture = Gdk::Pixbuf::create_from_file(file, size, size);
  if (!picture) return base::fail("Datei beschädigt");
  return picture->apply_embedded_orientation();
}

// The photos of lists. Only the main thread knows them.
std::deque<sigc::slot<void()>> waiting;
std::weak_ptr<void> being_read;

void read_next() {
  while (being_read.expired() && !waiting.empty()) {
    const auto take_turn = std::move(waiting.front());
    waiting.pop_front();
    take_turn();
  }
}

// Not the next one at once, or the end of the program would wait for them all.
void end_turn(void*) { Glib::signal_idle().connect_once(sigc::ptr_fun(read_next), Glib::PRIORITY_DEFAULT); }

}  // namespace

Photo::Photo(int size, const std::string& file) {
  set_pixel_size(size);
  show_file(file);
}

void Photo::show_file(const std::string& file, std::shared_ptr<void> until_read) {
  file_ = file;
  set(icons::icon_texture(no_photo, get_pixel_size(), "#9aa0a8"));
  set_has_tooltip(false);
  if (file.empty()) return;
  background::run(
      *this, [file, size = get_pixel_size()] { return read_upright(file, size); },
      [this, file, until_read = std::move(until_read)](const Picture& picture) { show_read(file, picture); });
}

void Photo::show_read(const std::string& file, const Picture& picture) {
  if (file != file_) return;  // another one was chosen meanwhile
  if (picture)
    set(Gdk::Texture::create_for_pixbuf(*picture));
  else
    with_tooltip(*this, "Foto nicht lesbar: " + picture.error().text);
}

ListPhoto::ListPhoto(int size, const std::string& file) : Photo(size), unread_(file) {
  signal_map().connect(sigc::mem_fun(*this, &ListPhoto::wait));
}

void ListPhoto::wait() {
  if (unread_.empty()) return;
  waiting.push_back(sigc::mem_fun(*this, &ListPhoto::take_turn));
  read_next();
}

void ListPhoto::take_turn() {
  if (!get_mapped() || unread_.empty()) return;
  const std::shared_ptr<void> until_read(nullptr, end_turn);
  being_read = until_read;
  show_file(std::exchange(unread_, ""), until_read);
}

base::Result<std::optional<std::filesystem::path>> upright_copy(const std::filesystem::path& picture) {
  const auto known = is_photo(picture.string());
  if (!known) return tl::unexpected(known.error());
  if (!*known) return std::nullopt;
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
