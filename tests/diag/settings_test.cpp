#include <gmock/gmock.h>

#include "diag/service_fixture.h"

namespace qvx {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

class Settings : public ServiceTest {
 protected:
  void start_with_file(const std::string& text) {
    write_file(file("test.ini"), text);
    start(0, [this] { clsdset_ifile(file("test.ini").c_str()); });
  }
};

TEST_F(Settings, of_a_file_are_read_line_by_line) {
  const std::string long_value = "X" + std::string(600, 'x') + ":1;XCLSE:7;CLSE:5;CLSE:6x;";
  start_with_file("# a comment\n\n comploglvl = " + long_value +
                  "\ncomptrclvl=RD:3\nmesg_logging_level=4\nunknown=1\nno sign\n");
  EXPECT_EQ(clsdcompreg(nullptr, "CLSE", 0, 1, 1, 0)->log_level, 5u);
  const clsdcid* const other = clsdcompreg(nullptr, "RD", 0, 1, 1, 0);
  EXPECT_EQ(other->log_level, 1u);
  EXPECT_EQ(other->trace_level, 3u);
  EXPECT_GT(clsdwflv(4, "x"), 0);
  EXPECT_EQ(clsdwflv(5, "x"), -11);
  EXPECT_THAT(read_file(file("test.log")),
              AllOf(HasSubstr("WARNING: Invalid parameter <unknown=1>\n"),
                    HasSubstr("WARNING: Invalid parameter string <no sign>\n"), Not(HasSubstr("xxx"))));
}

/// The log's readers may be others.
TEST_F(Settings, of_a_private_file_stay_out_of_the_log) {
  write_file(file("test.ini"), "");
  std::filesystem::permissions(file("test.ini"), std::filesystem::perms(0640));
  start_with_file("pass=word\npassword\n");
  EXPECT_THAT(read_file(file("test.log")),
              AllOf(HasSubstr("WARNING: Invalid parameter <line 1>\n"),
                    HasSubstr("WARNING: Invalid parameter string <line 2>\n"), Not(HasSubstr("word"))));
}

TEST_F(Settings, of_places_are_refused_for_a_reason) {
  const std::string name(127, 'n');
  std::vector<int32_t> results;
  start(0, [&] {
    results = {clsdset_logloc(nullptr, "again", 1), clsdset_traceloc(nullptr, (name + "n").c_str(), 1),
               clsdset_traceloc(dir_.path().c_str(), name.c_str(), 1), clsdset_traceloc(nullptr, "again", 1)};
  });
  EXPECT_THAT(results, testing::ElementsAre(-7, -12, 0, -5));
  EXPECT_EQ(clsdset_alertloc(nullptr, "late"), -1);
}

TEST_F(Settings, of_places_lead_out_of_no_directory) {
  start(0, [this] { clsdset_traceloc(dir_.path().c_str(), "/nowhere/test", 1); });
  char name[300];
  clsdget_trcname(name, sizeof name);
  EXPECT_EQ(name, file("test.trc"));
}

TEST_F(Settings, can_be_read_back) {
  start(0, [] { clsdset_procname("first"), clsdset_procname("second"); });
  char text[300] = "x";
  EXPECT_EQ(clsdget_logname(text, sizeof text), int32_t(file("test.log").size()));
  EXPECT_EQ(text, file("test.log"));
  EXPECT_EQ(clsdget_logdir(text, 10), -1);
  EXPECT_STREQ(text, "");
  EXPECT_EQ(clsdget_trcname(text, sizeof text), -4);
  EXPECT_EQ(clsdget_procname(text, sizeof text), 5);
  EXPECT_STREQ(text, "first");
}

TEST_F(Settings, of_rights_act_whatever_the_umask) {
  ::umask(077);
  start(0, [] { clsdset_logperm(6, 4, 4); });
  clsdwrft("x");
  const auto rights = [this] { return unsigned(std::filesystem::status(file("test.log")).permissions()); };
  EXPECT_EQ(rights(), 0644u);
  clsdset_logperm(6, 4, 8);
  EXPECT_EQ(rights(), 0640u);
}

class Components : public ServiceTest {
 protected:
  Components() { start(); }
};

TEST_F(Components, are_found_by_the_first_eight_letters) {
  clsdcid* const component = clsdcompreg("d", "LONGNAME1", 700, 0, 2, 0);
  EXPECT_EQ(clsdcompreg(nullptr, "LONGNAME2", 0, 0, 5, 0), component);
  EXPECT_EQ(clsdgetcompid("LONGNAME"), component);
  EXPECT_EQ(component->log_level, 2u);
  EXPECT_EQ(component->trace_buffer_size, 704u);
  const char* names[2];
  uint32_t count = 2;
  EXPECT_EQ(clsdget_complist(names, &count), 3);
  EXPECT_EQ(count, 3u);
  EXPECT_STREQ(names[1], "default");
  clsdterm();
  EXPECT_EQ(clsdgetcompid("LONGNAME"), nullptr);
  start();
  EXPECT_EQ(clsdcompreg(nullptr, "LONGNAME", 0, 0, 7, 0), component)
      << "the record of the last run, with new levels";
  EXPECT_EQ(component->log_level, 7u);
}

TEST_F(Components, change_levels_alone_or_all_at_once) {
  clsdcid* const one = clsdcompreg(nullptr, "ONE", 0, 0, 2, 0);
  clsdset_buflvl(one, 4);
  clsdset_loglvl(one, 3);
  EXPECT_EQ(one->buffer_level, 5u);
  clsdset_msglvl(4);
  clsdset_loglvl(nullptr, 1);
  EXPECT_EQ(clsdgetcompid("default")->buffer_level, 1u)
      << "a buffer level below the log level is no distance";
  clsdset_loglvl(clsdallcomp(), 5);
  clsdset_buflvl(clsdallcomp(), 2);
  EXPECT_EQ(one->buffer_level, 5u);
  clsdset_log(clsdallcomp(), 0);
  EXPECT_EQ(clsdcompreg(nullptr, "TWO", 0, 0, 2, 0)->flags & CLSD_COMPONENT_LOG, 0);
}

}  // namespace
}  // namespace qvx
