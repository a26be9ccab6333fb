#include <gtest/gtest.h>

#include <future>

#include "support/played_zelkd.h"
#include "zelk/core/cluster.h"
#include "zelk/ha/daemon_client.h"
#include "zelk/zelk_fixture.h"

// Two processes' layers that know nothing of each other but what the daemon tells them.

namespace qvx::zelk::ha {
namespace {

class Host final : public WorkerOwner, public NameService::User {
 public:
  static constexpr EndpointId kListener = 1, kClient = 2, kAccepted = 3;

  explicit Host(const std::string& host)
      : name_("ha of " + host),
        worker_(Work(LibraryContext::silent()), {host, name_, ""}, false, Timers(), {}, *this),
        names_(std::make_unique<DaemonClient>(Work(LibraryContext::silent()), host, *this)) {
    has_names_.set_value();
  }
  ~Host() override { worker_.stop(zelkretConnectionLost); }

  void listen(const std::string& port) {
    worker_.submit({Request::kEnter, kListener});
    worker_.submit({Request::kListen, kListener, 0, {}, port});
    std::promise<uint32_t> published;
    names_->publish(port, [&](uint32_t code) { published.set_value(code); });
    EXPECT_EQ(published.get_future().get(), 0u);
  }

  void connect(const std::string& host, const std::string& port) {
    std::promise<std::string> resolved;
    names_->resolve(host, port, [&](uint32_t code, const std::string& name) {
      EXPECT_EQ(code, 0u);
      resolved.set_value(name);
    });
    worker_.submit({Request::kEnter, kClient});
    worker_.submit({Request::kConnect, kClient, 1, {host, resolved.get_future().get(), port}});
  }

  std::promise<uint32_t> connected, disconnected;

 private:
  Configuration configuration() const override {
    Configuration configuration{Settings()};
    configuration.name = name_;
    return configuration;
  }
  bool is_bootstrap() const noexcept override { return false; }
  bool post(Worker::Job job) override { return worker_.post(std::move(job)); }
  void daemon_lost() noexcept override {}

  void take(const Event& event) override {
    if (event.type == Event::kAccept) worker_.submit({Request::kAccept, event.accepted});
    if (event.type == Event::kConnect) connected.set_value(event.code);
    if (event.type == Event::kDisconnect) disconnected.set_value(event.code);
  }
  void carry_out(const Errand& errand) override {
    names_are_there_.wait();
    names_->carry_out(errand);
  }
  EndpointId accept(EndpointId) override { return kAccepted; }
  void worker_ended() override {}

  const std::string name_;
  std::promise<void> has_names_;
  const std::shared_future<void> names_are_there_{has_names_.get_future()};
  Worker worker_;
  const std::unique_ptr<NameService> names_;
};

TEST(DaemonNetworkTest, ProcessesFindEachOtherByPort) {
  ::setenv("ZELK_HOST_NAME", "here", 1);
  const Started library;
  const PlayedZelkd daemon(zelklibGetDaemonAddress(), {{"alpha", {"127.0.0.2"}}, {"beta", {"127.0.0.3"}}});
  Host alpha("alpha");
  {
    Host beta("beta");
    beta.listen("server");
    alpha.connect("beta", "server");
    EXPECT_EQ(alpha.connected.get_future().get(), 0u);
  }
  EXPECT_EQ(alpha.disconnected.get_future().get(), uint32_t(zelkretConnectionLost));
}

}  // namespace
}  // namespace qvx::zelk::ha
