#include <algorithm>
#include <system_error>

#include "css/configuration/configuration.h"
#include "css/configuration/voting_file.h"
#include "platform/handle_table.h"
#include "platform/wire.h"
#include "qvx/clsscfg.h"

// The exported functions that format a voting file.

namespace qvx::css {
namespace {

struct Format {
  VotingFile file;
  std::string id;
  uint32_t block_size;
};

using Formats = HandleTable<clsscfgfmt, const Format>;

std::vector<Lease> leases_in(const void* backup, uint32_t size) try {
  if (!backup) return {};
  return read_leases({static_cast<const char*>(backup), size});
} catch (const WireError&) {
  return {};
}

std::vector<std::optional<NodeNames>> names_of(const char* const* names, const char* const* private_names,
                                               uint32_t count) {
  std::vector<std::optional<NodeNames>> nodes;
  if (!names || !private_names) return nodes;
  for (uint32_t i = 0; i < count; ++i) {
    const bool has_both = names[i] && private_names[i];
    nodes.push_back(has_both ? std::optional(NodeNames{names[i], private_names[i]}) : std::nullopt);
  }
  return nodes;
}

}  // namespace
}  // namespace qvx::css

using namespace qvx;
using namespace qvx::css;

uint32_t clsscfgVFFormatBegin(clsscfgfmt** format, uint32_t block_size, const clssscfg* given,
                              const uint8_t* id, const void* leases, uint32_t leases_size,
                              const char* const* names, const char* const* private_names, uint32_t count,
                              const char* cluster_id, const uint16_t* cluster_id_size, uint32_t) try {
  constexpr size_t kLargestOffset = 0xFFFF;
  if (!format) return 1;
  *format = nullptr;
  const auto configuration = read_callers(given);
  if (!cluster_id || !cluster_id_size || (given && !configuration)) return 1;

  const auto made = std::make_shared<Format>();
  VotingFile& file = made->file;
  made->block_size = block_size;
  file.cluster_id.assign(cluster_id, std::min<size_t>(*cluster_id_size, CLSSCFG_CLUSTER_ID_SIZE));
  if (configuration) file.configuration = *configuration;
  if (configuration && id) {
    file.id = {};
    std::copy_n(id, std::min<size_t>(configuration->entry_size, file.id.size()), file.id.begin());
  }
  file.leases = leases_in(leases, leases_size);
  file.nodes = names_of(names, private_names, count);
  if (file.largest_block() > std::min<size_t>(block_size, kLargestOffset)) return 1;
  made->id = id_text({reinterpret_cast<const char*>(file.id.data()), file.id.size()});
  *format = Formats::only().add(made);
  return 0;
} catch (const std::bad_alloc&) {
  return 1;
} catch (const std::system_error&) {
  return 1;
}

uint32_t clsscfgVFFormatSize(clsscfgfmt* format, uint32_t* blocks, uint32_t* ratio) {
  if (!blocks || !ratio || !Formats::only().find(format)) return 1;
  *blocks = VotingFile::kBlocks;
  *ratio = 1;
  return 0;
}

uint32_t clsscfgVFFormatBlock(clsscfgfmt* handle, void* block, uint32_t number, uint32_t kind) try {
  const auto format = Formats::only().find(handle);
  if (!format || !block) return 1;
  switch (format->file.fill({static_cast<char*>(block), format->block_size}, number, kind)) {
    case VotingFile::Filled::beyond_the_end:
      return 2;
    case VotingFile::Filled::no_part_of_it:
      return 5;
    default:
      return 0;
  }
} catch (const std::bad_alloc&) {
  return 1;
}

uint32_t clsscfgVFFormatVDIN(clsscfgfmt* handle, const char** id) {
  const auto format = Formats::only().find(handle);
  if (!format || !id) return 1;
  *id = format->id.c_str();
  return 0;
}

uint32_t clsscfgVFFormatEnd(clsscfgfmt* format) { return Formats::only().remove(format) ? 0 : 1; }
