#include <chrono>
#include <thread>

#include "css/zelk_route.h"

namespace qvx::css {

Surroundings surroundings{make_zelk_route, [](uint32_t milliseconds) {
                            std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
                          }};

}  // namespace qvx::css
