#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

// Leistungskomplexe (LK): the fixed bundles of care work that a care insurance pays by points. What a point is worth
// was negotiated for each state and is the installation's own setting.
namespace business::leistungskomplexe {

enum class LkCategory : std::uint8_t {
  Grundpflege,
  Hauswirtschaft,
  Betreuung,
  Pflegeplanung,
  Einsatzpauschale,
  Wohngemeinschaft
};
const char* as_str(LkCategory category);

struct LkDefinition {
  std::string_view code;
  std::string_view name;
  std::string_view description;
  std::uint32_t points;
  LkCategory category;
  bool requires_other_lk;  // billable only beside another one on the same day
};

// All of them, in the order of every list that shows them.
extern const std::array<LkDefinition, 23> LK_DEFINITIONS;

// By its exact code; null for any other text.
const LkDefinition* find_lk(std::string_view code);

// A typed point value in euros; nothing unless it lies between 0 and 1. Whoever types "9,75" means cents.
std::optional<double> parse_punktwert(std::string_view text);

// What one LK costs, in euros and whole cents.
double price(const LkDefinition& lk, double punktwert);

struct LkPlausibilityResult {
  std::string_view rule;
  std::string_view message;
  std::vector<std::string_view> codes;  // the LKs that it is about
};

// Which of the LK codes of one service day do not go together.
std::vector<LkPlausibilityResult> check_visit(const std::vector<std::string_view>& day);

}  // namespace business::leistungskomplexe
