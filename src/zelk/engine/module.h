#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "zelk/core/failure.h"
#include "zelk/engine/object.h"

namespace qvx::zelk {

class Address;
class Module;
class ModuleObject;
struct ModuleRow;
struct Request;

/// Kinds of objects that a module may serve.
enum class ModuleType : uint32_t {
  none = 0,
  endpoint = 1,
  address = 2,
  container = 3,
  context = 5,
  memory = 6,
  any = 7,
};

/// An operation that a module may offer; without one it goes to the next module below. Failures are thrown.
template <uint32_t number, class... Arguments>
struct Operation {
  static constexpr uint32_t kNumber = number;  ///< zelkModFuncType, for texts
  void (*run)(Work&, Module&, Arguments...) = nullptr;
};

struct NameParts {
  std::string host, port;
};

/// A caller who waits for bytes with a buffer of his own. What changes is guarded by the context's plain
/// lock.
struct Reader {
  uint64_t endpoint;
  char* buffer;
  uint32_t size;
  uint32_t moved = 0;
  const char* sender = "";
  bool has_to_look = false;  ///< he was told first that there is something to read
};

struct Operations {
  Operation<1, const char*> create{};  ///< the object's name, or null
  Operation<15, Module*> init{};       ///< the module whose settings to take over, or null; not passed down
  Operation<2> destroy{};              ///< the object retires; its requests haven't failed yet
  Operation<3> disconnect{};
  Operation<4, Address&, uint32_t> bind{};
  Operation<5, uint32_t> listen{};
  Operation<6, const char*, uint32_t> resolve{};
  Operation<7, Request&> connect{};
  Operation<8, Request&> accept{};
  Operation<9, Request&> send{};
  Operation<10, Request&> recv{};
  Operation<12, Request&> complete_request{};               ///< passed up, not down
  Operation<21, uint32_t> dump{};                           ///< the dump flags
  Operation<16, uint64_t, uint64_t, uint32_t> mem_setup{};  ///< length, that of the header, flags
  Operation<17, uint64_t&, void*&, uint64_t> mem_alloc{};   ///< the block's id and place, its length
  Operation<18, uint64_t> mem_free{};                       ///< its id
  Operation<19, uint64_t, void*&> mid_to_ptr{};
  Operation<20, const void*, uint64_t&> ptr_to_mid{};
  Operation<13, const char*, const char*, NameParts&> split_name{};  ///< what follows "://", the type
  Operation<14, std::string&, const char*, const char*, const char*, size_t>
      join_name{};  ///< type, host, port, room

  // Not passed on.

  /// For transports: the endpoint's socket may be readable or writable.
  void (*socket_ready)(Work&, Module&, bool readable, bool writable) = nullptr;

  /// Where received bytes come from: reads what is there, for a caller who would have to wait for it.
  void (*look)(Work&, Module&) = nullptr;

  /// Where bytes go out as they are: gives the socket what it takes at once and says how much that was. 0
  /// when a request has to do it.
  uint32_t (*send_now)(const Work&, const Module&, const char* data, uint32_t size) = nullptr;

  /// Where bytes come in as they are: the next ones go to that reader, until another or none (null) is set.
  /// False when requests have to take them.
  bool (*set_reader)(const Work&, const Module&, Reader*) = nullptr;

  /// Where receives wait: a caller lends one of them its buffer (`Request::lent`), which may be too short for
  /// what comes, or takes it back (null).
  void (*lend)(Work&, Module&, Request&, char* buffer, uint32_t size) = nullptr;

  /// For modules with a receive of their own: says where the next bytes are to go, before they are read.
  void (*make_room)(Work&, Module&, Request&) = nullptr;
};

/// A caller's wish to read or set an attribute.
struct AttributeCall {
  const char* name;
  uint32_t kind;  ///< of the value: zelktype
  void* value;    ///< for a pointer kind that is set: the pointer itself
  uint32_t length;
  uint32_t* needed;  ///< may be null
  bool is_set;
};

/// A row of a module's table of attributes.
struct Attribute {
  enum : uint32_t { kAnyName = 2 };
  using Accessor = uint32_t (*)(Work&, Module&, const Attribute&, const AttributeCall&);

  const char* name;
  uint32_t kind;  ///< of the stored value
  uint32_t size;
  Accessor access = nullptr;  ///< returns a zelkret code, or throws
  uint32_t flags = 0;
  uint32_t number = 0;  ///< the module's own
};

/// What a module's name hook says of a name: which modules to put above and below the module, and the name
/// that those below see. Without a name the stack ends there.
struct NameRecord {
  std::vector<std::string> above, below;
  std::optional<std::string> name;
};

/// What a module keeps for one object.
struct ModuleData {
  virtual ~ModuleData() = default;
};

/// For `ModuleRow::make_data`.
template <class Data>
std::unique_ptr<ModuleData> make_data() {
  return std::make_unique<Data>();
}

/// What a module offers to one kind of object: a row of a constant table.
struct ModuleRow {
  const char* module;  ///< "network"
  const char* name;    ///< "tcp": the type prefix of names, by which the row is found
  ModuleType type;
  Operations operations;
  std::span<const Attribute> attributes{};
  std::unique_ptr<ModuleData> (*make_data)() = nullptr;
  void (*rewrite_name)(Work&, const ModuleRow&, const char* name,
                       NameRecord&) = nullptr;  ///< null: head and base
  const void* settings = nullptr;               ///< the module's own
  void (*dump_module)(const Work&) = nullptr;   ///< what a full dump shows beside all rows
};

// For `ModuleRow::rewrite_name`: the modules below see the same name, or there are none.
inline void keep_name(Work&, const ModuleRow&, const char* name, NameRecord& record) {
  if (name) record.name = name;
}
inline void end_stack(Work&, const ModuleRow&, const char*, NameRecord&) {}

/// One module in the stack of an object.
class Module {
 public:
  Module(ModuleObject& owner, const ModuleRow& row)
      : owner(owner), row(row), data(row.make_data ? row.make_data() : nullptr) {}

  template <class Data>
  Data& get() const {
    return static_cast<Data&>(*data);
  }

  ModuleObject& owner;
  const ModuleRow& row;
  const std::unique_ptr<ModuleData> data;
  Module* above = nullptr;
  Module* below = nullptr;
};

/// All modules, in their order. Set before the library starts.
void set_modules(std::span<const ModuleRow* const> rows);
std::span<const ModuleRow* const> modules();

/// The first row with that name for that type of object; refused when there is none.
const ModuleRow& zelkManagerFindModule(const Work& work, ModuleType type, std::string_view name);

/// An object that is served by a stack of modules: head on top, base at the bottom.
class ModuleObject : public Object {
 public:
  static constexpr const char* kName = "zelkModuleObject";

  ModuleType module_type() const;
  Module* top() const { return modules_.front().get(); }

  /// Puts the modules between head and base that the name and the creation flags ask for, creates them, and
  /// has `use` begin with them. When any of that fails, they are taken out again.
  void build_stack(
      Work& work, const char* name, uint32_t creation_flags, const std::function<void()>& use = [] {});

  /// Puts the same modules between head and base as another object has, with their settings.
  void copy_stack(Work& work, const ModuleObject& model);

  /// Adds a module right below the head.
  void add_module(Work& work, std::string_view name);

  /// The module of the same name as `like` in this object's stack; refused when there is none.
  Module& matching(const Work& work, const Module& like) const;

  std::string stack_text() const;
  void dump(Work& work, uint32_t dump_flags) override;

 protected:
  using Object::Object;

  /// Head and base; called by the constructor of each type.
  void start_stack(const Work& work, ModuleType type);

 private:
  void build(Work& work, const ModuleRow* own, NameRecord& record);
  void insert(size_t place, const ModuleRow& row);
  void take_out(Work& work, size_t first);
  void link();

  std::vector<std::unique_ptr<Module>> modules_;
};

[[noreturn]] void no_module_below(const Work& work, const Module* module, uint32_t operation);

/// Runs an operation in the first module from `module` on downwards that offers it.
template <auto operation, class... Arguments>
void run_from(Work& work, Module* module, Arguments&&... arguments) {
  for (; module; module = module->below) {
    if (const auto& offered = module->row.operations.*operation; offered.run)
      return offered.run(work, *module, std::forward<Arguments>(arguments)...);
  }
  using Found = std::remove_cvref_t<decltype(std::declval<Operations>().*operation)>;
  no_module_below(work, module, Found::kNumber);
}

/// Runs an operation of an object, from the top of its stack.
template <auto operation, class... Arguments>
void run(Work& work, const ModuleObject& object, Arguments&&... arguments) {
  run_from<operation>(work, object.top(), std::forward<Arguments>(arguments)...);
}

/// Hands an operation on to the modules below.
template <auto operation, class... Arguments>
void pass_down(Work& work, const Module& module, Arguments&&... arguments) {
  run_from<operation>(work, module.below, std::forward<Arguments>(arguments)...);
}

/// Hands a completed request on to the modules above, or ends it when this module is the one that made it.
void zelkobj_completeRequest(Work& work, Module& module, Request& request);

/// Reads or sets an attribute in the first module from `from` on downwards that has it. Answers
/// zelkretInvalidAttribute when none has.
uint32_t zelkobj_attribute(Work& work, Module* from, const AttributeCall& call);

/// The same from the top of the stack; any code but success is refused.
void zelkInternalGetAttribute(Work& work, ModuleObject& object, uint32_t kind, const char* name, void* value,
                              uint32_t length, uint32_t* needed);
void zelkInternalSetAttribute(Work& work, ModuleObject& object, uint32_t kind, const char* name,
                              const void* value, uint32_t length);

/// An attribute as text; refused like above.
std::string attribute_text(Work& work, ModuleObject& object, const char* name);

// For accessors: convert between the caller's kind of value and the stored one.
uint32_t answer_text(Work& work, const AttributeCall& call, std::string_view text);
uint32_t answer_number(Work& work, const AttributeCall& call, uint32_t number);
uint32_t take_text(Work& work, const AttributeCall& call, std::string& text);
uint32_t take_number(Work& work, const AttributeCall& call, uint32_t& number);

}  // namespace qvx::zelk
