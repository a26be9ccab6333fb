#pragma once

#include <array>
#include <list>
#include <memory>

#include "qvx/zelk.h"
#include "zelk/engine/module.h"

namespace qvx::zelk {

class Container;
class Endpoint;

/// What there can be to report, as the flags of waits that ask for it.
constexpr std::array<uint32_t, 4> kKinds{ZELK_WAIT_SENDS, ZELK_WAIT_RECEIVES, ZELK_WAIT_CONNECTS,
                                         ZELK_WAIT_ACCEPTS};

/// What threads wait on: an endpoint, or a container of them. All here is guarded by the context's plain
/// lock.
class Waitable : public ModuleObject {
 public:
  /// Whether there is something to report of these kinds.
  virtual bool has(uint32_t kinds) const = 0;

  /// An endpoint that has; the next call prefers another one. Null when there is none.
  virtual std::shared_ptr<Endpoint> next(uint32_t kinds) = 0;

  virtual size_t count_endpoints() const = 0;

  virtual void put_into(Container& container) = 0;
  virtual bool may_be_posted() const = 0;

  /// Before somebody waits on it. A forked process reads nothing of what it has inherited until then: that is
  /// the parent's.
  void watch(Work& work) {
    if (is_inherited()) [[unlikely]]
      take_over(work);
  }

  std::string holder_text() const override;

  Container* container = nullptr;  ///< that holds it
  uint32_t posts = 0;              ///< each ends one wait
  bool is_post_due = false;        ///< one has reported something else in its place

 protected:
  using ModuleObject::ModuleObject;

  /// At its end: from now on nobody can put it into a container, or something into it.
  void leave_for_good();

  virtual void watch_inherited(Work& work) = 0;

  /// Nobody has waited on it in this process yet, whose parent may use it.
  bool is_inherited() const { return watching_process_ != fork_depth(); }

 private:
  void take_over(Work& work);

  std::atomic<uint32_t> watching_process_ = fork_depth();
};

/// Objects that are waited on together. Members with nothing to report cost a wait nothing; neither do those
/// with something that it doesn't ask for.
class Container final : public Waitable {
 public:
  static constexpr const char* kName = "zelkContainer";

  Container(Work& work, std::shared_ptr<Context> context, const Site& site, uint32_t creation_flags);

  const ObjectKind& kind() const override;
  std::string text() const override;
  void dump(Work& work, uint32_t dump_flags) override;

  // Guarded by the context's plain lock.
  bool has(uint32_t kinds) const override;
  std::shared_ptr<Endpoint> next(uint32_t kinds) override;
  size_t count_endpoints() const override;
  void put_into(Container& container) override { container.add(*this); }
  bool may_be_posted() const override { return creation_flags & ZELK_POSTABLE; }
  void watch_inherited(Work& work) override;
  void add(Endpoint& endpoint);
  void add(Container& container);
  void remove(Waitable& member);
  void show(Endpoint& endpoint);

  /// An endpoint's place among those that may report one kind of thing. The lowest number is next.
  struct Place {
    Endpoint* endpoint;
    uint64_t number = 0;  ///< 0: it has nothing of that kind
  };
  using Places = std::array<std::list<Place>::iterator, kKinds.size()>;

  // For texts and dumps.
  size_t count_members() const;
  std::vector<std::shared_ptr<Waitable>> members() const;

  const uint32_t creation_flags;

 private:
  bool end(Work& work, uint32_t destroy_flags) override;
  std::shared_ptr<Waitable> take_member();

  struct Line {
    std::list<Place>& holding(const Place& place) { return place.number ? eventful : idle; }

    std::list<Place> idle, eventful;
  };

  Endpoint* next_own(uint32_t kinds);
  void put_last(Endpoint& endpoint, size_t kind);

  std::array<Line, kKinds.size()> lines_;  ///< each endpoint stands in all of them
  uint64_t last_number_ = 0;
  std::list<Container*> inner_;
  bool is_inners_turn_ = false;
};

}  // namespace qvx::zelk
