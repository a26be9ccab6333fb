#pragma once

#include <string>
#include <vector>

#include "resapi/display.h"
#include "resapi/entity.h"
#include "resapi/message.h"
#include "resapi/names.h"

namespace qvx::resapi {

/// What a reply says of an entity by its name: 0, the number of a message, or 200 with a text of the
/// daemon's.
struct Outcome {
  std::string name;
  int32_t code;
  std::string daemon_text = {};

  /// The message for people.
  std::string text() const;
};
using Outcomes = std::vector<Outcome>;

/// The outcome that a text attribute tells.
Outcome read_outcome(const Attribute& attribute);

/// All outcomes in a reply: those of a container before those of the containers inside it. A text that is no
/// number tells of a failure only among the errors and under one of `names`; elsewhere it describes
/// something, and counts as 0.
Outcomes outcomes_in(const Message& reply, const Names& names);

void trace(const clsvorel_ctx* context, const Outcomes& outcomes);

/// The single outcome's code; of several, 200 when one is not 0.
uint32_t result_of(const Outcomes& outcomes);

/// Adds a record with its status for each outcome, or tells the failure in the one that is there, and shows
/// it.
void add_outcomes(clsvorel_ctx* context, const Outcomes& outcomes, const Display& display,
                  clsvorel_reslist& results);

/// Shows the outcomes that are not 0.
void show_failures(const Outcomes& outcomes, const Display& display);

/// Adds the entities that the reply describes, with their attributes.
void add_entities(const Message& reply, uint32_t kind, clsvorel_reslist& results);

/// Adds what each node answered: a text as status, or records of its own. Nodes that failed stand among the
/// errors.
void add_nodes(const Message& reply, clsvorel_reslist& results);

/// 200 when a record, or one inside it, has a status that is not 0.
uint32_t result_of(const clsvorel_reslist& results);

}  // namespace qvx::resapi
