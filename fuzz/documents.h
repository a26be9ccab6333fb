#pragma once

#include <array>
#include <string>
#include <string_view>
#include <vector>

/// May stand in front of such a document: its elements get more attributes.
inline const std::string kDocumentType =
    "<!DOCTYPE r SYSTEM 'r' [<!--note--><?do it?><!ENTITY e '&lt;1'>"
    "<!ATTLIST a a CDATA '&e;' xmlns CDATA 'd'><!ATTLIST p:a q:c CDATA '2' xmlns:q CDATA 'v'>]>";

/// A document, mostly a sound one: each byte chooses the next piece, and open elements are closed at the end.
/// Raw bytes alone hardly ever get beyond the parser.
inline std::string document_from(std::string_view bytes) {
  static constexpr std::array kNames{"a", "b", "p:a", "q:b", "xml:a"};
  static constexpr std::array kAttributes{" a='1'",         " b='&#10;&lt;&amp;'", " p:a='2'",
                                          " q:a='\t\"'",    " xmlns='u'",          " xmlns=''",
                                          " xmlns:p='u'",   " xmlns:p='v'",        " xmlns:q='u'",
                                          " xml:lang='en'", " xml:a=' x  '",       " c='\xC3\xA4'"};
  static constexpr std::array kContents{"text",           "\n ",         "&#13;",     "&gt;",
                                        "<![CDATA[<&]]>", "<!--note-->", "<?do it?>", "\xE2\x82\xAC"};
  std::string text = "<r xmlns:p='p' xmlns:q='q'";
  std::vector<std::string_view> open{"r"};
  bool in_tag = true;
  const auto end_tag = [&] {
    if (in_tag) text += '>';
    in_tag = false;
  };
  for (const unsigned char byte : bytes) {
    const unsigned choice = byte / 4;
    if (byte % 4 == 0) {
      end_tag();
      open.push_back(kNames[choice % kNames.size()]);
      text.append("<").append(open.back());
      in_tag = true;
    } else if (byte % 4 == 1 && in_tag) {
      text += kAttributes[choice % kAttributes.size()];
    } else if (byte % 4 == 2 && open.size() > 1) {
      end_tag();
      text.append("</").append(open.back()).append(">");
      open.pop_back();
    } else {
      end_tag();
      text += kContents[choice % kContents.size()];
    }
  }
  end_tag();
  for (; !open.empty(); open.pop_back()) text.append("</").append(open.back()).append(">");
  return text;
}
