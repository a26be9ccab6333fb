#include "zelk/ha/name_service.h"

namespace qvx::zelk::ha {
namespace {

/// Knows no daemon, so it can only serve in bootstrap mode.
class OwnNames final : public NameService {
 public:
  explicit OwnNames(User& user) : user_(user) {}

  void publish(const std::string&, Published answer) override { answer(code()); }
  void resolve(const std::string&, const std::string&, Resolved answer) override {
    answer(code(), user_.configuration().name);
  }
  void carry_out(Errand) override {}

 private:
  uint32_t code() const { return user_.configuration().is_bootstrap ? zelkretSuccess : zelkretDaemonLost; }

  User& user_;
};

}  // namespace

NameServiceMaker make_name_service = [](const Work&, const std::string&, NameService::User& user) {
  return std::make_unique<OwnNames>(user);
};

}  // namespace qvx::zelk::ha
