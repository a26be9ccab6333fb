// Contexts, lists, identifiers and operations, with a provider that the test plays.

#include <gmock/gmock.h>

#include <atomic>
#include <map>
#include <random>
#include <thread>
#include <utility>

#include "qvx/rd.h"
#include "rd/identifier.h"
#include "rd/instance.h"
#include "rd/provider.h"
#include "rd/words.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace qvx::rd {
namespace {

uint32_t now = 1000;
std::vector<uint32_t> waits;

/// What the next provider does, by its index in the table.
struct Script {
  std::vector<uint32_t> wishes;  // how long each wants to wait, in turn
  uint32_t start_result = RDRET_OK;
  uint32_t work_result = RDRET_OK;
  bool works_inside = false;  // as a caller's callback may, in the first pass
};
Script scripts[2];

class FakeProvider : public Provider {
 public:
  FakeProvider(Context& context, int index) : Provider(context), script_(scripts[index]), index_(index) {}
  const char* name() const override { return index_ ? "second" : "first"; }
  std::span<const char* const> universes() const override { return {&kUniverses[index_], 1}; }
  std::span<const char* const> protocols() const override { return {}; }
  uint32_t initialise() override {
    if (script_.start_result) context_.record_for(this, "RDE", "test", script_.start_result);
    return script_.start_result;
  }
  void terminate() override {}
  uint32_t work(uint32_t& wait) override {
    wait = script_.wishes[std::min(works_++, script_.wishes.size() - 1)];
    if (script_.works_inside && works_ == 1) rd_cxWork(context_.handle, 0);
    return script_.work_result;
  }
  uint32_t find_domains(uint32_t, List&) override { return RDRET_ERR; }
  uint32_t validate(Identifier&, uint32_t) override { return RDRET_OK; }
  uint32_t operate(Identifier&, uint32_t, Instance& instance) override {
    instance.rdoi_SetOperated(*this, std::make_shared<ProviderObject>());
    return RDRET_OK;
  }
  void release(ProviderObject&) override {}
  uint32_t originator(const ProviderObject&, uint32_t& source) const override {
    source = 7;
    return RDRET_OK;
  }
  List& properties() override { return *make_list(context_, "none", nullptr, nullptr); }

 private:
  static constexpr const char* kUniverses[] = {"one", "two"};
  const Script& script_;
  const int index_;
  size_t works_ = 0;
};

template <int kIndex>
std::shared_ptr<Provider> make(Context& context) {
  return std::make_shared<FakeProvider>(context, kIndex);
}

class Discovery : public testing::Test {
 protected:
  Discovery() {
    provider_table() = {make<0>, make<1>};
    for (Script& script : scripts) script = {{0xFFFFFFFF}};
  }
  ~Discovery() override {
    if (context_) rd_cxTerm(context_);
  }

  void open(uint32_t flags = RD_CHECK) {
    rdcb callbacks = {};
    callbacks.waitf = [](void*, uint32_t time) {
      waits.push_back(time);
      now += time;
    };
    ASSERT_EQ(rd_cxInit(&context_, nullptr, flags, 0, &callbacks, nullptr), 0u);
    look_up<Context>(context_)->clock = [] { return now; };
  }
  Context& context() { return *look_up<Context>(context_); }

  rdsi* parse(const char* text, uint32_t result = 0) {
    rdsi* identifier = nullptr;
    EXPECT_EQ(rd_cxStringToSi(context_, 1, text, &identifier), result) << text;
    return identifier;
  }
  std::string text(char* copy) {
    const std::string text = copy ? copy : "(null)";
    rd_cxStrFree(context_, copy);
    return text;
  }
  std::string field(rdsi* identifier, uint32_t field) {
    char* value;
    rdsi_Get(identifier, field, 0, &value);
    return text(value);
  }
  std::string write(rdsi* identifier) {
    char* form = nullptr;
    EXPECT_EQ(rdsi_ToString(identifier, 1, &form), 0u);
    return text(form);
  }

  rd_cx* context_ = nullptr;
};

TEST_F(Discovery, WorksWithinItsTime) {
  const struct {
    uint32_t limit, wish;
    std::vector<uint32_t> waits;
    bool works_inside = false;
  } cases[] = {{0, 10, {}},
               {0, 9, {}},
               {300, 2000, {300}},
               {300, 4000, {}},
               {1200, 2000, {500, 500, 200}},
               {1200, 2000, {500, 500, 200}, true},
               {100, 40, {40, 40, 20}}};
  for (const auto& [limit, wish, expected, works_inside] : cases) {
    scripts[0].wishes = scripts[1].wishes = {wish};
    scripts[0].works_inside = works_inside;
    open();
    waits.clear();
    EXPECT_EQ(rd_cxWork(context_, limit), 0u);
    EXPECT_EQ(waits, expected) << limit << " " << wish;
    rd_cxTerm(std::exchange(context_, nullptr));
  }
}

TEST_F(Discovery, JoinsWhatProvidersWish) {
  scripts[0].wishes = {800, 0xFFFFFFFF, 800};
  scripts[1].wishes = {300, 300, 0};
  open();
  uint32_t wait = 0;
  for (const uint32_t expected : {300u, 300u, 0u}) {
    rdp_Call(context(), wait);
    EXPECT_EQ(wait, expected);
  }
}

TEST_F(Discovery, StopsAndSaysWhenNobodyWorks) {
  scripts[0].wishes = {100};
  open();
  rd_cxStop(context_);
  EXPECT_EQ(rd_cxWork(context_, RD_NO_LIMIT), uint32_t{RDRET_INTR});
  rd_cxTerm(std::exchange(context_, nullptr));

  for (Script& script : scripts) script.start_result = RDRET_PROVIDER_ERR;
  open();
  EXPECT_THAT(rd_cxGetErrStr(context_), HasSubstr("The provider \"first\" failed"));
  waits.clear();
  EXPECT_EQ(rd_cxWork(context_, 700), 55u);
  EXPECT_THAT(waits, ElementsAre(500, 200));
  const char* errors = rd_cxGetErrStr(context_);
  EXPECT_THAT(errors, HasSubstr("RDE-00055"));
  EXPECT_THAT(errors, HasSubstr("The provider \"first\" failed"));
  EXPECT_STREQ(rd_cxGetErrStr(context_), errors);

  // An operation that nobody takes on fails.
  rdsi* identifier = nullptr;
  rd_cxCreateSI(context_, &identifier);
  rdoi* instance;
  for (const auto& [universe, result] :
       {std::pair("one", RDRET_UNIVERSE_INIT_FAILED), std::pair("any", RDRET_NO_PROVIDERS)}) {
    ASSERT_EQ(rdsi_Set(identifier, RDSIT_UNIVERSE, universe), 0u);
    EXPECT_EQ(rd_cxFind(context_, RDOP_FIND_SERVERS, identifier, nullptr, nullptr, &instance),
              uint32_t{result});
    EXPECT_EQ(instance, nullptr);
  }
}

TEST_F(Discovery, RecordsThatNobodyServesAUniverseWhenAsked) {
  open();
  const rdtext universe = {"three!", 5};
  for (const uint32_t record : {0u, 1u}) {
    rd_cxClearError(context_);
    EXPECT_EQ(rd_cxValidateUniverse(context_, &universe, record), uint32_t{RDRET_NO_PROVIDERS_FOR_UNIVERSE});
    EXPECT_STREQ(rd_cxGetErrStr(context_),
                 record ? "RDE-00021: No provider serves universe \"three\"" : nullptr);
  }
}

TEST_F(Discovery, AnotherThreadMayEndTheWork) {
  scripts[0].wishes = scripts[1].wishes = {10};
  open(0);
  std::atomic<bool> ended = false;
  std::thread stopper([&] {
    for (; !ended; std::this_thread::yield()) {
      rd_cxStoploop(context_);
      rd_cxStop(context_);
    }
  });
  EXPECT_EQ(rd_cxWorkloop(context_), 0u);
  EXPECT_EQ(rd_cxWork(context_, RD_NO_LIMIT), uint32_t{RDRET_INTR});
  ended = true;
  stopper.join();
}

TEST_F(Discovery, AStopBeforeTheLoopCounts) {
  scripts[0].wishes = scripts[1].wishes = {10};
  open();
  static int rounds;
  rounds = 0;
  context().callbacks.waitctx = context_;
  context().callbacks.waitf = [](void* context, uint32_t) {
    ++rounds;
    rd_cxStoploop(static_cast<rd_cx*>(context));
  };
  rd_cxStoploop(context_);
  for (const int expected : {0, 1}) {  // but only for one loop
    EXPECT_EQ(rd_cxWorkloop(context_), 0u);
    EXPECT_EQ(rounds, expected);
  }

  // One that comes after the loop isn't for the next search's.
  rd_cxStoploop(context_);
  rdoi* instance = nullptr;
  EXPECT_EQ(rd_cxFind(context_, RDOP_FIND_SERVERS, parse("one:kiveo"), nullptr, nullptr, &instance), 0u);
  EXPECT_EQ(rd_cxWorkloop(context_), 0u);
  EXPECT_EQ(rounds, 2);
}

TEST_F(Discovery, AnotherThreadMayReadAndClearTheErrors) {
  open(0);
  std::atomic<bool> ended = false;
  std::thread reader([&] {
    while (!ended) {
      rd_cxGetErrStr(context_);
      rd_cxClearError(context_);
    }
  });
  for (int i = 0; i < 30000; ++i) context().record("test", RDRET_NO_PROVIDERS);
  ended = true;
  reader.join();
}

TEST_F(Discovery, ReadsTextFormsOrSaysWhatIsWrong) {
  open();
  const struct {
    const char* text;
    uint32_t result;
    const char* written;
  } cases[] = {
      {"one:kiveo", 0, "one:service:kiveo://"},
      {"one:SERVICE:kiveo._tcp.local://node1:2016/h=node1,c=clu/inst", 0,
       "one:service:kiveo._tcp.local://node1:2016/h=node1,c=clu/inst"},
      {"one:kiveo://node1//in/st", 0, "one:service:kiveo://node1//in/st"},
      {"one:kiveo.local://h:0", 0, "one:service:kiveo.local://h"},
      {"one:kiveo://h/a\\,b=c\\=d", 0, "one:service:kiveo://h/a%2Cb=c%3Dd"},
      {"one:kiveo://h/x=%41%4G", 0, "one:service:kiveo://h/x=A%254G"},
      {"none", 24, ""},
      {":kiveo", 33, ""},
      {"one:", 24, ""},
      {"one:.x", 25, ""},
      {"one:kiveo:x", 44, ""},
      {"one:kiveo.://h", 41, ""},
      {"one:kiveo._", 44, ""},
      {"one:kiveo._tcp:x", 38, ""},
      {"one:kiveo._tcp.", 43, ""},
      {"one:kiveo.local:1", 49, ""},
      {"one:kiveo://node1:", 27, ""},
      {"one:kiveo://node1:80x", 42, ""},
      {"one:kiveo://h^", 26, ""},
      {"one:kiveo://h/=v", 47, ""},
      {"one:kiveo://h/a", 46, ""},
      {"one:kiveo://h/a=b,", 48, ""},
      {"three:kiveo", 5, ""},
  };
  for (const auto& [input, result, written] : cases) {
    rdsi* identifier = parse(input, result);
    if (result == 0) {
      EXPECT_EQ(write(identifier), written);
      EXPECT_EQ(field(identifier, RDSIT_ORIGURL), input);
    } else {
      EXPECT_THAT(rd_cxGetErrStr(context_), Not(HasSubstr("LSF error"))) << input;
    }
    rdsi_Destroy(identifier);
  }
}

TEST_F(Discovery, AssemblesIdentifiersOrLeavesWhatTheCallerDestroys) {
  open();
  const rdtext none = {nullptr, 0}, universe = {"one!", 3}, stranger = {"three", 5}, type = {"kiveo", 5},
               protocol = {"tcp", 3}, host = {"node1", 5}, part = {"inst", 4};
  const rdattribute cluster = {{"c", 1}, {"a%2Cb", 5}}, nameless = {none, {"x", 1}};
  const rdattribute *const good[] = {&cluster, nullptr}, *const bad[] = {&cluster, &nameless, nullptr};
  const struct {
    const rdtext *universe, *type;
    const rdattribute* const* attributes;
    uint32_t result;
  } cases[] = {{&universe, &type, good, RDRET_OK},
               {&none, &type, good, RDRET_NO_UNIVERSE_SPECIFIED},
               {&universe, nullptr, good, RDRET_ADDRESS_NO_SERVICE_TYPE},
               {&stranger, &type, good, RDRET_NO_PROVIDERS_FOR_UNIVERSE},
               {&universe, &type, bad, RDRET_ADDRESS_ATTRIBUTE_NO_NAME}};
  for (const auto& row : cases) {
    auto* identifier = reinterpret_cast<rdsi*>(this);  // whatever was there before
    EXPECT_EQ(rd_cxAssembleSi(context_, row.universe, row.type, &protocol, nullptr, &host, 2016,
                              row.attributes, &part, &identifier),
              row.result);
    if (row.result == RDRET_OK) {
      EXPECT_EQ(field(identifier, RDSIT_ORIGURL), "one:service:kiveo._tcp://node1:2016/c=a%2Cb/inst");
    }
    EXPECT_EQ(rdsi_Destroy(identifier), 0u);
  }
}

TEST_F(Discovery, AttributesComeBackWhole) {
  open();
  std::mt19937 random(1);
  const std::string interesting = "%\\,/=^:. aZ4";
  for (int i = 0; i < 300; ++i) {
    Identifier& identifier = *make_identifier(context());
    identifier.fields[RDSIT_UNIVERSE] = "one";
    identifier.fields[RDSIT_SRVTYPE] = "kiveo";
    std::map<std::string, std::string> attributes;
    for (int j = 0; j < 3; ++j) {
      std::string name = "n", value;
      for (int k = random() % 6; k > 0; --k) name += interesting[random() % interesting.size()];
      for (int k = random() % 9; k > 0; --k) value += static_cast<char>(random());
      attributes[name] = value;
      identifier.set_attribute(name, value, 0);
    }
    const std::string form = *to_text(identifier);
    rdsi* copy = parse(form.c_str());
    std::map<std::string, std::string> read;
    for (const Element* element : look_up<Identifier>(copy)->attributes->items) {
      read[*element->first] = *element->second;
    }
    EXPECT_EQ(read, attributes) << form;
    EXPECT_EQ(field(copy, RDSIT_UNIVPART), "(null)");
    rdsi_Destroy(copy);
    rdsi_Destroy(identifier.handle);
  }
}

TEST_F(Discovery, FieldsAreChecked) {
  open();
  rdsi* identifier = parse("one:kiveo://h:80/a=1");
  const struct {
    uint32_t field;
    const char* value;
    uint32_t result;
  } cases[] = {{RDSIT_PORT, "80x", 42},
               {RDSIT_PORT, nullptr, 0},
               {RDSIT_UNIQUENESS, "Known UNIQUE", 0},
               {RDSIT_UNIQUENESS, "x", 6},
               {RDSIT_TTL, "soon", 6},
               {RDSIT_UNIVERSE, "three", 5},
               {0, "x", 8},
               {17, "x", 8},
               {RDSIT_LOCALHOST_ONLY, "Off", 0},
               {RDSIT_UNIVERSE, "ALL", 0},
               {RDSIT_LOCALHOST_ONLY, "maybe", 6}};
  for (const auto& [field, value, result] : cases) {
    EXPECT_EQ(rdsi_Set(identifier, field, value), result) << field << " " << (value ? value : "");
  }
  uint32_t boolean = 9;
  EXPECT_EQ(rdsi_GetBoolean(identifier, RDSIT_LOCALHOST_ONLY, 1, &boolean), 0u);
  EXPECT_EQ(boolean, 0u);
  char* missing;
  EXPECT_EQ(rdsi_Get(identifier, RDSIT_DOMAIN, 1, &missing), uint32_t{RDRET_NOTSET});

  rdsi* more;
  rdsi_Clone(identifier, &more);
  rdsi_SetAttrString(more, "b", "2", 0);
  EXPECT_EQ(rdsi_Matches(identifier, more), 1u);
  EXPECT_EQ(rdsi_Matches(more, identifier), 0u);
}

TEST_F(Discovery, ListsHoldElementsOfOneTypeEach) {
  open();
  rdl* list;
  ASSERT_EQ(rd_cxCreateList(context_, "names", &list, nullptr, nullptr), 0u);
  rdle *element, *clone;
  EXPECT_EQ(rdle_CreateString(context_, "x", 0, nullptr, nullptr), uint32_t{RDRET_BADPARAM});
  rdle_CreateString(context_, "Alpha", 0, list, nullptr);
  rdle_CreateNVString(context_, 0, "beta", "2", nullptr, &element);
  EXPECT_EQ(rdl_Append(list, element), 0u);
  EXPECT_EQ(rdl_Append(list, element), uint32_t{RDRET_BADPARAM});
  EXPECT_EQ(rdl_StrInList(context_, list, "ALPHA"), 1u);
  char* value;
  EXPECT_EQ(rdle_GetStringValue(element, &value), 0u);
  EXPECT_EQ(text(value), "2");
  void* pointer;
  EXPECT_EQ(rdle_GetPtrData(element, &pointer), uint32_t{RDRET_BADTYPE});
  EXPECT_THAT(rd_cxGetErrStr(context_), HasSubstr("type 4"));

  char buffer[4];
  uint32_t length = 0;
  rdle_CreateOctets(context_, "four", 4, 0, list, &element);
  EXPECT_EQ(rdle_GetOctets(element, buffer, 3, &length), uint32_t{RDRET_TOOSMALL});
  EXPECT_THAT(rd_cxGetErrStr(context_), HasSubstr("too small"));  // and no more of the type
  EXPECT_EQ(rdle_Destroy(element), uint32_t{RDRET_BADPARAM});
  EXPECT_EQ(rdle_GetOctets(element, buffer, 4, &length), 0u);
  EXPECT_EQ(length, 4u);
  rdle_Clone(element, &clone);
  rdl* none;
  rdle_GetList(clone, &none);
  EXPECT_EQ(none, nullptr);

  const auto stop_at_second = [](void* calls, rdl*, rdle*) -> uint32_t {
    return ++*static_cast<int*>(calls) == 2 ? RDRET_INTR : RDRET_OK;
  };
  int calls = 0;
  EXPECT_EQ(rdl_Apply(list, stop_at_second, &calls), uint32_t{RDRET_INTR});
  EXPECT_EQ(calls, 2);
  rdl own;
  rdl_Init(&own, nullptr, context_, nullptr, nullptr);
  rdle_CreatePtr(context_, &own, 1, &own, nullptr);
  rdle* first;
  rdl_GetFirst(&own, &first);
  EXPECT_EQ(rdl_GetNext(list, first), nullptr);  // it's in another list
  EXPECT_EQ(rdle_GetPtrData(first, &pointer), 0u);
  EXPECT_EQ(pointer, &own);
  rdl_DestroyContents(&own);

  rdl_Destroy(list);
  rd_cx_check(context_);
  EXPECT_DEATH(rd_cx_check(nullptr), "invalid RD context tag");
  EXPECT_DEATH(rdl_GetCnt(list, &length), "corrupt list");
  EXPECT_DEATH(rdle_GetType(element, &length), "list element is corrupt");
}

struct Report {
  uint32_t answer = 0;
  std::vector<uint32_t> states;
  uint32_t source = 0;
};

uint32_t take(void* user, rdoi* instance, rdsi*, const char*, uint32_t state, uint32_t) {
  auto* report = static_cast<Report*>(user);
  report->states.push_back(state);
  rdoi_GetSourceId(instance, &report->source);
  EXPECT_EQ(rdoi_Destroy(instance), uint32_t{RDRET_INUSE});
  return report->answer;
}

TEST_F(Discovery, InstancesEndWithTheirLastProvider) {
  open();
  rdsi* identifier = parse("any:kiveo");
  Report report;
  rdoi* handle;
  ASSERT_EQ(rd_cxFind(context_, RDOP_FIND_SERVERS, identifier, take, &report, &handle), 0u);
  const auto instance = look_up<Instance>(handle);
  const auto complete = [&](int provider, uint32_t state) {
    return instance->rdoi_Complete(nullptr, context().providers[provider].get(), nullptr, state, false);
  };
  EXPECT_EQ(rdoi_ServerFound(handle), uint32_t{RDRET_NO_SERVER_FOUND});
  complete(0, RDRET_OK);
  complete(1, RDRET_OK);
  complete(1, RDRET_OK);  // it has ended
  EXPECT_THAT(report.states, ElementsAre(RDRET_INUSE, RDRET_OK));
  EXPECT_EQ(report.source, 7u);
  EXPECT_EQ(rdoi_ServerFound(handle), 0u);

  rdoi_SetTTL(handle, 5000);
  instance->first_work_time = now;
  instance->last_callback_time = 0;
  uint32_t expired;
  for (const auto& [time, result] : {std::pair(5000u, 0u), std::pair(1u, 1u)}) {
    now += time;
    rdoi_IsExpired(handle, &expired);
    EXPECT_EQ(expired, result);
  }
  EXPECT_EQ(rdoi_Destroy(handle), 0u);
}

TEST_F(Discovery, InstancesKeepTheFirstFailure) {
  open();
  const struct {
    uint32_t answer, later, state;
  } cases[] = {{RDRET_NAMEBUSY, RDRET_OK, RDRET_NAMEBUSY},
               {RDRET_NAMEBUSY, RDRET_PROVIDER_ERR, RDRET_NAMEBUSY},
               {RDRET_OK, RDRET_PROVIDER_ERR, RDRET_PROVIDER_ERR}};  // refused after a reconnection
  for (const auto& [answer, later, expected] : cases) {
    Report report;
    report.answer = answer;
    rdoi* handle;
    ASSERT_EQ(rd_cxFind(context_, RDOP_FIND_SERVERS, parse("one:kiveo"), take, &report, &handle), 0u);
    for (const uint32_t state : {uint32_t{RDRET_OK}, later}) {
      look_up<Instance>(handle)->rdoi_Complete(nullptr, context().providers[0].get(), nullptr, state, false);
    }
    uint32_t state;
    rdoi_GetState(handle, &state);
    EXPECT_EQ(state, expected);
  }
}

TEST_F(Discovery, ThrowsWhenAsked) {
  open(RD_THROW);
  std::string errors;
  rdsi* identifier = nullptr;
  clskTry { rd_cxStringToSi(context_, 1, "one:.x", &identifier); }
  clskCatchAll {
    char* text = clskThrGetExt(1);
    errors = text;
    clskFree(text);
  }
  clskEndTry;
  EXPECT_THAT(errors, HasSubstr("RDE-00066: A service identifier could not be made: \"one:.x\""));
  EXPECT_THAT(errors, HasSubstr("RDE-00025"));
  EXPECT_EQ(rd_cxGetErrStr(context_), nullptr);
}

TEST_F(Discovery, EndsWithWhatIsPending) {
  open(RD_THROW);
  std::string error;
  clskInit(0, nullptr, nullptr);
  clskTry { clskThrowPrintf("PENDING", nullptr, 0, "test", "here", "earlier"); }
  clskCatchAll {
    clskTry { rd_cxTerm(std::exchange(context_, nullptr)); }
    clskCatchAll { error = clskThrGetEx(); }
    clskEndTry;
  }
  clskEndTry;
  EXPECT_EQ(error, "PENDING");

  // That a provider could not start is no failure of the end.
  scripts[1].start_result = RDRET_PROVIDER_ERR;
  open(RD_THROW);
  clskTry { rd_cxTerm(std::exchange(context_, nullptr)); }
  clskCatchAll { ADD_FAILURE() << clskThrGetMsg(); }
  clskEndTry;

  provider_table().clear();
  clskTry { rd_cxInit(&context_, nullptr, RD_THROW, 0, nullptr, nullptr); }
  clskCatchAll { error = clskThrGetEx(); }
  clskEndTry;
  EXPECT_EQ(error, "clskec:ruvo:RDE:16");
  EXPECT_EQ(context_, nullptr);
  EXPECT_EQ(rd_cxInit(&context_, nullptr, 0, 0, nullptr, nullptr), uint32_t{RDRET_NO_PROVIDERS});
  clskTerm();
}

void expect_no_line(void*, const char*, ...) { ADD_FAILURE(); }

TEST_F(Discovery, CallersMayReportResultsThemselves) {
  open();
  rdsi* identifier = parse("one:kiveo");
  EXPECT_EQ(rdoi_Create(context_, RDOP_REGISTER, nullptr, nullptr, nullptr), nullptr);
  EXPECT_EQ(rdoi_Create(context_, 7, identifier, nullptr, nullptr), nullptr);
  EXPECT_THAT(rd_cxGetErrStr(context_), HasSubstr("There is no operation 7"));
  Report report;
  report.answer = RDRET_NAMEBUSY;
  rdoi* instance = rdoi_Create(context_, RDOP_FIND_SERVERS, identifier, take, &report);
  EXPECT_EQ(rdoi_Complete(instance, identifier, nullptr, "found", RDRET_OK, 0), uint32_t{RDRET_NAMEBUSY});
  EXPECT_THAT(report.states, ElementsAre(RDRET_INUSE));
  uint32_t state;
  rdoi_GetState(instance, &state);
  EXPECT_EQ(state, uint32_t{RDRET_NAMEBUSY});

  const auto end = [](void* context, rdoi*, rdsi*, const char*, uint32_t, uint32_t) -> uint32_t {
    rd_cxTerm(static_cast<rd_cx*>(context));
    return RDRET_NAMEBUSY;
  };
  instance = rdoi_Create(context_, RDOP_FIND_SERVERS, identifier, end, context_);
  context().callbacks.logf = expect_no_line;
  EXPECT_EQ(rdoi_Complete(instance, identifier, nullptr, "found", RDRET_OK, 0), uint32_t{RDRET_NAMEBUSY});
  context_ = nullptr;
}

TEST_F(Discovery, AWalkThroughAListEndsWithItsContext) {
  open();
  rdl* list;
  rdl_Create(context_, "names", &list, nullptr, nullptr);
  for (const char* name : {"a", "b"}) rdle_CreateString(context_, name, 0, list, nullptr);
  const auto end = [](void* context, rdl*, rdle*) -> uint32_t {
    return rd_cxTerm(std::exchange(*static_cast<rd_cx**>(context), nullptr));
  };
  EXPECT_EQ(rdl_Apply(list, end, &context_), 0u);
}

bool is_over = false;

void expect_no_trace(void*, void*, uint32_t, const char*, ...) { EXPECT_FALSE(is_over); }

TEST_F(Discovery, TracesNoMoreWhenTheNotifierHasEndedIt) {
  open();
  clsdcid component = {};
  component.log_level = 6;
  context().component = &component;
  context().callbacks.notifyctx = &context_;
  context().callbacks.notifyf = [](void* context, const char*) {
    rd_cxTerm(std::exchange(*static_cast<rd_cx**>(context), nullptr));
    is_over = true;
  };
  context().callbacks.tracef = expect_no_trace;
  EXPECT_EQ(rdl_Create(context_, nullptr, nullptr, nullptr, nullptr), uint32_t{RDRET_NONAME});
  EXPECT_TRUE(is_over);
}

TEST_F(Discovery, DomainsAndOperationsOfOtherKindsAreRefused) {
  open();
  rdl* domains;
  EXPECT_EQ(rd_cxFindDomains(context_, 3, &domains), uint32_t{RDRET_BAD_DOMAIN_TYPE});
  EXPECT_EQ(rd_cxFindDomains(context_, 1, &domains), uint32_t{RDRET_ERR});
  EXPECT_EQ(domains, nullptr);
  rdoi* instance;
  EXPECT_DEATH(rd_cxFind(context_, 7, parse("one:kiveo"), nullptr, nullptr, &instance), "rd0");
  rd_cxTerm(std::exchange(context_, nullptr));

  for (Script& script : scripts) script.start_result = RDRET_PROVIDER_ERR;
  open();
  EXPECT_EQ(rd_cxFindDomains(context_, 1, &domains), 0u);
  EXPECT_EQ(domains, nullptr);
}

TEST_F(Discovery, ConnectStringsHoldNothingButTheirParts) {
  open();
  for (const auto& [address, result] :
       {std::pair("one:kiveo://h:1//inst", 0), std::pair("one:kiveo://h:1", 3),
        std::pair("one:kiveo://h:1//x) (host=other", 24)}) {
    char* form;
    EXPECT_EQ(rdsi_ToNsConnectString(parse(address), &form), uint32_t(result)) << address;
    EXPECT_EQ(text(form), result == 0 ? "(protocol=tcp host=h port=1 service=inst )" : "(null)");
  }
}

TEST(GatherDelay, IsThreeSecondsUnlessTheEnvironmentSaysSo) {
  for (const auto& [value, delay] : {std::pair("0", 3u), std::pair("61", 3u), std::pair("word", 3u),
                                     std::pair("-5", 3u), std::pair("12x", 12u), std::pair("00000012", 3u)}) {
    ::setenv("_QVX_RD_GATHER_DELAY_SECS", value, 1);
    EXPECT_EQ(rd_cxGetGatherDelay(nullptr), delay) << value;
  }
}

}  // namespace
}  // namespace qvx::rd
