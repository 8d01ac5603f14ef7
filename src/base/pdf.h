#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

// Documents on upright A4 pages. Places are millimetres from the lower left corner; a text's place is the start of its
// baseline. The fonts are embedded, and as wide as Helvetica and Courier.
namespace base::pdf {

struct Font {
  const char* name;
  double points;
};

constexpr Font sans(double points) { return {"Liberation Sans", points}; }
constexpr Font bold(double points) { return {"Liberation Sans Bold", points}; }
constexpr Font mono(double points) { return {"Liberation Mono", points}; }

struct Pen {
  double points = 0.3;
  double grey = 0.3;  // 0 is black, 1 is white
};

// A document belongs to the thread that made it. Drawing reports nothing: what went wrong comes out at the end.
class Document {
 public:
  explicit Document(std::string_view title);
  ~Document();

  // One line; line breaks and other control characters are printed as blanks.
  void text(Font font, double x, double y, std::string_view line);
  // The same, in smaller type where it would reach beyond `right`.
  void text_within(Font font, double x, double right, double y, std::string_view line);
  // The same, but no smaller than `least` points: what is still too long ends with "…", and `end` behind it.
  void text_cut(Font font, double x, double right, double y, std::string_view line, double least,
                std::string_view end = {});
  void rule(double left, double right, double y, Pen pen = {});
  void next_page();

  // The text as lines of at most that width. Its own line breaks are kept; a word is broken only when it must be.
  std::vector<std::string> wrap(Font font, double width, std::string_view text);

  // Either ends the document. The file is written whole or not at all.
  Result<std::string> bytes();
  Result<> save(const std::filesystem::path& file);

 private:
  struct Canvas;
  std::unique_ptr<Canvas> canvas_;
};

}  // namespace base::pdf
