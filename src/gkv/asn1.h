#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

// Writing DER. Every function gives a whole element, so that a structure is written as it is nested.
namespace gkv::asn1 {

namespace tag {
inline constexpr std::uint8_t integer = 0x02;
inline constexpr std::uint8_t bit_string = 0x03;
inline constexpr std::uint8_t octet_string = 0x04;
inline constexpr std::uint8_t null = 0x05;
inline constexpr std::uint8_t oid = 0x06;
inline constexpr std::uint8_t utc_time = 0x17;
inline constexpr std::uint8_t generalized_time = 0x18;
inline constexpr std::uint8_t sequence = 0x30;
inline constexpr std::uint8_t set = 0x31;
inline constexpr std::uint8_t kontext = 0xA0;  // [0]; [n] is n more
}  // namespace tag

namespace oid {
inline constexpr std::string_view data = "1.2.840.113549.1.7.1";
inline constexpr std::string_view rsa_encryption = "1.2.840.113549.1.1.1";
}  // namespace oid

// The tag, the length in its shortest form, and the content.
std::string der_tagged(std::uint8_t kind, std::string_view content);

// A number that is not negative, from its bytes, the highest first.
std::string der_integer(std::string_view bytes);
std::string der_null();
std::string octet(std::string_view bytes);
std::string der_kontext(std::uint8_t number, std::string_view content);
// Both keep the order of the elements.
std::string der_sequence(std::initializer_list<std::string_view> elements);
std::string der_set(std::initializer_list<std::string_view> elements);

// The OBJECT IDENTIFIER of "1.2.840.113549".
std::string der_oid(std::string_view dotted);

// An algorithm without parameters: its identifier and NULL.
std::string algorithm_identifier(std::string_view dotted);

}  // namespace gkv::asn1
