#pragma once

namespace qvx {

class Components;

/// Drops the binary trace records of a service's last run.
void forget_trace_records(const Components& components);

}  // namespace qvx
