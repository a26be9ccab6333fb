#pragma once

#include <string>
#include <vector>

#include "resapi/display.h"
#include "resapi/entity.h"
#include "resapi/message.h"

namespace qvx::resapi {

/// What a reply says of an entity by its name: 0 or the number of a message.
struct Outcome {
  std::string name;
  int32_t code;
};
using Outcomes = std::vector<Outcome>;

/// All outcomes in a reply: those of a container before those of the containers inside it.
Outcomes clsvorelmsgCreateMapKey(const Message& reply);

/// Traces them.
void clsvorelmsgPrintMapKey(const clsvorel_ctx* context, const Outcomes& outcomes);

/// The single outcome's code; of several, 200 when one is not 0.
uint32_t clsvorelmsgReturnCode(const Outcomes& outcomes);

/// Adds a record with its status for each outcome, and shows it.
void add_outcomes(clsvorel_ctx* context, const Outcomes& outcomes, const Display& display,
                  clsvorel_reslist* results);

/// Shows the outcomes that are not 0.
void show_failures(const Outcomes& outcomes, const Display& display);

/// Makes a record of some kind, as clsvorel_res_create does.
using EntityMaker = uint32_t (*)(clsvorel_ctx* context, const char* name, clsvorel_res** record);

/// Adds the entities that the reply describes, with their attributes.
void clsvorelmsgProcEngineData(clsvorel_ctx* context, const Message& reply, EntityMaker make,
                               clsvorel_reslist* results);

/// Adds what each node answered: a text as status, or records of its own.
void clsvorelmsgProcRuvoEngineData(clsvorel_ctx* context, const Message& reply, clsvorel_reslist* results);

/// 200 when a record has a status that is not 0.
uint32_t clsvorelcmdReturnCode(const clsvorel_reslist& results);

}  // namespace qvx::resapi
