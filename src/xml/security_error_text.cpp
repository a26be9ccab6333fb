/*
 * Maps an error number of the security functions to a fixed English sentence through one switch.
 */
#include "xml/security_error_text.h"

// Returns a literal, so callers must not free it and need not test for null: a number without a
// case, such as 0, gives an empty string.
const char* qvx::security_error_text(uint32_t code) {
  switch (code) {
    case 28750:
      return "The signature cannot be begun.";
    // Three numbers share this text; SecurityError has a name for 28751 only.
    case 28751:
    case 28756:
    case 28758:
      return "There is not enough memory.";
    case 28759:
      return "A file cannot be opened.";
    case 28774:
      return "A file cannot be read.";
    case 28775:
      return "A file cannot be written.";
    case 28788:
      return "An argument is missing or too small.";
    case 29106:
      return "The password does not fit the wallet.";
    case 29232:
      return "The key cannot be read.";
    case 29237:
      return "The signature cannot be completed.";
    case 29238:
      return "The signed data was refused.";
    case 29239:
      return "The key does not fit the signature method.";
    case 29243:
      return "Keys of this kind cannot be used here.";
    case 29244:
      return "The certificate cannot be read.";
    case 29245:
      return "The wallet cannot be read.";
    default:
      return "";
  }
}
