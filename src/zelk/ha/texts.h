#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace qvx::zelk::ha {

// How traces show what travels between hosts.

struct PacketHeader;
struct Message;

/// "%08x-%08x": an identifier, its higher half first.
std::string id_text(uint64_t id);

/// A name that nobody else has: four groups of digits made of two random numbers.
std::string unique_name(uint32_t high, uint32_t low);

/// The eight characters of two words, and the words.
std::string magic_text(const uint32_t* words);

std::string packet_type_text(uint32_t type);   ///< "zelkhaHdrTypeSend (1)"
std::string message_type_text(uint32_t type);  ///< "zelkhaMsgTypeSend (1)"

std::string header_text(const PacketHeader& header);
std::string message_text(const Message& message);

}  // namespace qvx::zelk::ha
