#pragma once

#include "ui/kit/page.h"

// The tabs on which is entered what a transmission needs.
namespace ui::kassenanbindung {

kit::View& baue_kanal_tab();
kit::View& baue_annahmestellen_tab();
kit::View& baue_zertifikate_tab();

}  // namespace ui::kassenanbindung
