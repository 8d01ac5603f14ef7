#include "ui/shared/qr_code.h"

#include <gtest/gtest.h>

#include "support/screen.h"

// Scanned back by a program that knows nothing of ours.
TEST(QrCode, AScannerReadsIt) {
  support::Screen screen;
  for (const std::string text :
       {"pat-0123456789abcdef0123456789abcdef", "otpauth://totp/J%C3%B6rg?secret=AB&issuer=K"}) {
    const auto drawn = ui::qr_code::draw(text);
    ASSERT_TRUE(drawn) << drawn.error().text;
    const std::string file = screen.folder.path() / "code.png";
    (*drawn)->save(file, "png");
    const std::unique_ptr<FILE, int (*)(FILE*)> scanner(popen(("zbarimg --quiet --raw " + file).c_str(), "r"), pclose);
    std::string read(200, '\0');
    read.resize(fread(read.data(), 1, read.size(), scanner.get()));
    EXPECT_EQ(read, text + "\n");
  }
  EXPECT_EQ(ui::qr_code::draw("").error().text, "QR-Code hat 0 Module (leerer Token?)");
  EXPECT_FALSE(ui::qr_code::draw(std::string(5000, 'x')));
}

TEST(QrCode, WindowShowsTheTextAsItIs) {
  support::Screen screen;
  ui::qr_code::show_patient_token_qr("pat-<1>&2", "Groß & <b>Klein</b>");
  EXPECT_TRUE(screen.shows("pat-<1>&2"));
  EXPECT_TRUE(screen.shows("Patient: Groß & <b>Klein</b>"));
  screen.click("Schließen");
  EXPECT_TRUE(screen.windows().empty());
  ui::qr_code::show_group_token_qr("");
  EXPECT_TRUE(screen.shows("QR-Code-Fehler:\nQR-Code hat 0 Module (leerer Token?)"));
}
