#include <chrono>
#include <thread>

#include "css/daemon/zelk_route.h"

namespace qvx::css {
namespace {

void sleep_ms(uint32_t milliseconds) { std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds)); }

}  // namespace

Surroundings surroundings{make_zelk_route, sleep_ms, tick_ms, 5000};

}  // namespace qvx::css
