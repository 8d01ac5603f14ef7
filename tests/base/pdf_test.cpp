#include "base/pdf.h"

#include <regex>
#include <thread>

#include <gtest/gtest.h>

#include "base/numbers.h"
#include "support/data_folder.h"
#include "support/pdf.h"

using base::pdf::Document;

namespace {

// Where a word begins and ends, in millimetres.
std::pair<double, double> span_of(const std::string& word, const std::filesystem::path& file) {
  const std::string boxes = support::shell("pdftotext -bbox " + file.string() + " -").output;
  std::smatch box;
  if (!std::regex_search(boxes, box, std::regex("xMin=\"([0-9.]+)\".* xMax=\"([0-9.]+)\".*>" + word + "<"))) return {};
  const auto millimetres = [&](int group) { return *base::numbers::parse<double>(box.str(group)) * 25.4 / 72; };
  return {millimetres(1), millimetres(2)};
}

}  // namespace

TEST(Pdf, PrintsNamesAsTheyAreSpeltOnSeveralPagesFromAWorker) {
  const support::DataFolder folder;
  const auto file = folder.path() / "a.pdf";
  std::jthread([&] {
    Document document("Akte (Yıldız)");
    document.text(base::pdf::sans(10), 20, 100, "unten: Pflege\nfinal \xff");
    document.text(base::pdf::bold(12), 20, 270, "Ayşe Yıldız, Łódź, 5 €");
    document.rule(20, 190, 260);
    document.next_page();
    document.text(base::pdf::mono(9), 20, 270, "zweite Seite");
    EXPECT_TRUE(document.save(file));
  }).join();

  const std::string text = support::pdf_text(file);
  EXPECT_TRUE(
      std::regex_match(text, std::regex("Ayşe Yıldız, Łódź, 5 €\n+unten: Pflege final[^\f]*\fzweite Seite\n\f")))
      << text;
  EXPECT_EQ(support::shell("qpdf --check " + file.string()).code, 0);
  const std::string about = support::shell("pdfinfo " + file.string() + "; pdffonts " + file.string()).output;
  // Only an embedded font has a prefix.
  for (const char* told : {"Akte (Yıldız)", "(A4)", "+LiberationSans-Bold", "+LiberationMono"})
    EXPECT_NE(about.find(told), std::string::npos) << about;
}

TEST(Pdf, KeepsToItsMillimetres) {
  const support::DataFolder folder;
  const auto file = folder.path() / "a.pdf";
  Document document("");
  document.text(base::pdf::sans(10), 30, 200, "AVAVAVAVAV");
  document.text_within(base::pdf::sans(10), 20, 40, 100, "Behandlungspflegeleistung");
  const std::vector<std::string> lines = {"eins zwei", "drei", "", "xxxxxxxxxx", "xx"};
  EXPECT_EQ(document.wrap(base::pdf::mono(10), 22, "eins zwei drei\r\n\nxxxxxxxxxxxx"), lines);
  ASSERT_TRUE(document.save(file));

  // Both letters are 667 thousandths wide, when nothing draws them together.
  const auto [left, right] = span_of("AVAVAVAVAV", file);
  EXPECT_NEAR(left, 30, 0.01);
  EXPECT_NEAR(right - left, 66.7 * 25.4 / 72, 0.05);
  EXPECT_NEAR(span_of("Behandlungspflegeleistung", file).second, 40, 0.1);
}

TEST(Pdf, SaysWhenItCannotBeWritten) {
  const support::DataFolder folder;
  EXPECT_FALSE(Document("").save(folder.path() / "missing" / "a.pdf"));
}
