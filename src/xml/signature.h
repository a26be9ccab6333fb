#pragma once

#include "xml/transforms.h"

namespace qvx {

/// Makes or checks the signature of `run` and leaves what it found there. Throws Failure.
void process_signature(SignatureRun& run);

/// The text in which a digest or signature is kept; empty when there is none.
std::string first_text(const xml::Node& element);

}  // namespace qvx
