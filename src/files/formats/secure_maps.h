// Maps in a form that only the machine that wrote them takes back: 80 characters made from its identity, then
// the map's JSON in base64. It keeps saves from being passed around, and hides nothing from a curious player.
#pragma once

#include <string>
#include <string_view>

std::string DsMap_BuildSecurePrefix();
bool DsMap_IsSecurePrefix(std::string_view text);

std::string DsMap_ToSecureText(int map); // that of an empty map when there is none
// A new map's number; -1 for what another machine wrote, and for damaged data.
int DsMap_FromSecureText(const std::string& text);
