#include "business/admin/flatpak_info.h"

#include <gtest/gtest.h>

using business::flatpak_info::parse;

TEST(FlatpakInfo, TakesTheFirstOfEachKeyWhereverItStands) {
  const auto info = parse("[Application]\r\n name = org.a.B \r\nruntime=x/y=z\n\nloose\n[Instance]\nname=second");
  EXPECT_EQ(info.data_folder, "~/.var/app/org.a.B");
  EXPECT_EQ(info.runtime, "x/y=z");
  EXPECT_EQ(info.version, "");
  EXPECT_EQ(parse("name=\nname=second").data_folder, "~/.var/app/org.kestrowandelin.Kestrowandelin");
}
