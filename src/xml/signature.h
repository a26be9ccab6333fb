#pragma once

#include "xml/transforms.h"

namespace qvx {

/// Makes or checks the signature of `run` and leaves what it found there. Throws Failure.
void process_signature(SignatureRun& run);

}  // namespace qvx
