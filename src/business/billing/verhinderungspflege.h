#pragma once

#include "base/dates.h"
#include "base/result.h"

namespace business::verhinderungspflege {

// Whether a service may still be claimed on the reference date; the error says until when it could be.
base::Result<> assert_billable(base::dates::Date service_date, base::dates::Date reference_date);

}  // namespace business::verhinderungspflege
