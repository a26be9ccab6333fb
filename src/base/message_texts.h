#pragma once

#include "base/message_table.h"

// The texts of the library's messages. The comment behind a number says what its arguments are where the text
// doesn't.

namespace qvx {

inline constexpr MessageRow kClsuMessages[] = {
    {100, Severity::error, "Operating-system call \"%s\" failed with error %s"},
    {101, Severity::error, "Error message of the operating system: %s"},
    {102, Severity::error, "An operating-system call failed"},
    {103, Severity::error, "Error location: %s"},
    {104, Severity::error, "Additional information: %s"},
    {105, Severity::error, "An internal error was found by the operating-system layer"},
    {106, Severity::error, "No operating-system error was recorded"},
    {200, Severity::info, "Error stack with %d entries, the newest first:"},
    {201, Severity::info, "End of the error stack"},
    {220, Severity::error, "%s"},  // a fault of the message catalogue
    {806, Severity::error, "The permissions of a log file could not be changed"},
    {910, Severity::error, "%s"},  // a named error: its name
    {911, Severity::error, "The process received a fault signal: %s"},
    {912, Severity::error, "An operating-system call failed (%s): %s"},
};

inline constexpr MessageRow kWalletMessages[] = {
    {1, Severity::error, "The name of the wallet is too long"},
    {2, Severity::error, "There is not enough memory, or the buffer for the secret is too small"},
    {3, Severity::error, "The registry refused"},
    {4, Severity::error, "The wallet cannot be read or written"},
    {5, Severity::error, "A required argument is missing"},
    {6, Severity::error, "The wallet context was terminated"},
    {7, Severity::error, "An argument is not valid, or the password does not fit the wallet"},
    {8, Severity::info, "The wallet exists already"},
    {9, Severity::error, "The wallet or alias does not exist"},
    {10, Severity::error, "Messages are not available"},
    {11, Severity::error, "The registry's key does not hold a wallet"},
    {12, Severity::error, "The caller has no right to the wallet"},
    {13, Severity::error, "An operating-system call failed"},
    {1000, Severity::info, "Enter the secret"},
};

inline constexpr MessageRow kVorelMessages[] = {
    {1, Severity::error, "The trace buffer of component \"%s\" could not be written"},
    {2, Severity::error, "The list of trace buffers is damaged. Details at %s in \"%s\""},
    {3, Severity::error, "File \"%s\" could not be opened. Additional diagnostic data: %s"},
    {4, Severity::warning, "Logging ended. Log file: \"%s\""},
    {5, Severity::warning, "File \"%s\" was deleted because it could not be closed"},
    {6, Severity::warning, "File rotation goes on for file \"%s\" although it could not be flushed"},
    {7, Severity::error, "A new log file \"%s\" could not be opened after the old one could not be closed"},
    {8, Severity::warning, "A new log file \"%s\" was opened after the old one could not be closed"},
    {9, Severity::info, "File \"%s\" was opened again"},
    {10, Severity::info, "No additional diagnostic data is available"},
    {11, Severity::error,
     "File \"%s\" could not be closed during file rotation. Additional diagnostic data: %s"},
    {12, Severity::error, "File \"%s\" could not be renamed to \"%s\". Additional diagnostic data: %s"},
    {13, Severity::error,
     "It could not be found out whether file \"%s\" exists. Additional diagnostic data: %s"},
    {14, Severity::error,
     "File \"%s\" could not be deleted during file rotation. Additional diagnostic data: %s"},
    {15, Severity::error,
     "File \"%s\" could not be flushed during file rotation. Additional diagnostic data: %s"},
    {16, Severity::error, "The name of file \"%s\" could not be released. Additional diagnostic data: %s"},
    {17, Severity::error, "The name of file \"%s\" could not be made. Additional diagnostic data: %s"},
    {18, Severity::error,
     "File \"%s\" could not be opened again after rotation. Additional diagnostic data: %s"},
    {19, Severity::warning, "File rotation ended. Log file: \"%s\""},
    {20, Severity::error, "The name of file \"%s\" could not be made. Additional diagnostic data: %s"},
    {21, Severity::error,
     "It could not be found out whether file \"%s\" exists. Additional diagnostic data: %s"},
    {23, Severity::error, "File \"%s\" could not be created. Additional diagnostic data: %s"},
    {25, Severity::error, "File \"%s\" could not be prepared. Additional diagnostic data: %s"},
    {26, Severity::error, "The names to rename \"%s\" to \"%s\" could not be made"},
    {27, Severity::error, "The length of file \"%s\" could not be found out. Additional diagnostic data: %s"},
    {36, Severity::error, "Log file \"%s\" could not be opened"},

    // The resource API: what the resource daemon reports by number, and what the library refuses itself.
    {184, Severity::error, "The resource daemon cannot be reached"},
    {188, Severity::error, "The arguments make no request"},
    {189, Severity::error, "The request is not for entities of this kind"},
    {200, Severity::error, "The request failed %s"},
    {210, Severity::error, "Could not find resource %s."},
    {224, Severity::error, "The output of the request cannot be shown: %s"},
    {225, Severity::error, "A list that the request needs is missing"},
    {226, Severity::error, "Memory could not be allocated %s"},
    {227, Severity::error, "\"%s\" is not a valid name for a resource or server"},
    {228, Severity::error, "\"%s\" is not a valid host name"},
    {229, Severity::error, "These options cannot be combined: %s"},
    {240, Severity::error, "The output of the request could not be closed: %s"},
    {254, Severity::error, "The primary group of the caller could not be found out %s"},
    {335, Severity::error, "The list for the results was used before"},
    {471, Severity::error, "The name of the local host could not be found out"},
    {472, Severity::error, "The address could not be made"},
    {473, Severity::error, "The address is too long"},

    // Diagnostic commands.
    {2001, Severity::error, "The command could not be prepared"},
    {2003, Severity::error, "The connection failed with status %d: daemon \"%s\""},
    {2004, Severity::error, "The command could not be sent, status %d: daemon \"%s\""},
    {2005, Severity::error, "Timed out waiting for daemon \"%s\""},
    {2006, Severity::error, "The answer could not be received, status %d: daemon \"%s\""},
    {2007, Severity::error, "There is no component \"%s\""},
    {2008, Severity::error, "There is no command of type %d"},
    {2009, Severity::error, "User \"%s\" is not allowed to command this daemon"},
    {2010, Severity::error, "The answer of daemon \"%s\" is damaged"},
    {2011, Severity::error, "There is no result number %d in the answer of daemon \"%s\""},
    {2012, Severity::error, "The command has a wrong form"},

    // Last words of processes that failed.
    {8000, Severity::error, "The name of the local host could not be found out"},
    {8001, Severity::error, "Directory \"%s\" could not be opened to look for last records of processes"},
    {8002, Severity::error, "Directory \"%s\" could not be read to its end"},
    {8003, Severity::error, "File \"%s\" is too short to hold the last record of a process"},
    {8004, Severity::error, "File \"%s\" could not be read"},
    {8005, Severity::error, "File \"%s\" could not be closed"},
    {8006, Severity::error, "File \"%s\" could not be opened"},
    {8007, Severity::error, "Directory \"%s\" could not be closed"},
    {8008, Severity::error, "%s"},
    {8009, Severity::error, "File \"%s\" with %d bytes holds no valid record (stage %d)"},
    {8010, Severity::error, "A message of %d bytes holds no valid record (stage %d)"},
    {8011, Severity::error, "Last record of a process on host \"%s\", identifier \"%s\", time %s:"},
    {8012, Severity::error, "Last record of a process with another version, %d bytes of extra data:"},
    {8013, Severity::error, "%s"},
    {8014, Severity::error, "Extra data, %d bytes%s:"},
    {8015, Severity::error, "%s: %s"},
    {8016, Severity::error, "The directory for last records of processes could not be found out"},
    {8017, Severity::info, "Directory \"%s\": %d files, %d records reported, %d errors"},

    {10000, Severity::error, "A connection could not be authenticated: %s"},
    {10001, Severity::error, "%s"},
};

}  // namespace qvx
