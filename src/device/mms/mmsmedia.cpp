// The names of media types, by their codes. The codes are fixed: rows of volumes contain them.
#include <map>

#include "device/mms/mmslibrarywork.h"

// Turns a media type code into its display name by a lookup in a fixed table, and gives "Unknown"
// for a code that has no entry.
std::string mmsGetMediaTypeName(std::uint32_t mediaType)
{
    // Built at the first call and only read afterwards, so threads can share it. Names are not
    // unique: 365 to 368 all give "Optical", and 411 and 412 both give "K7X6-1", so a name cannot
    // be turned back into its code.
    static const std::map<std::uint32_t, const char*> names{
        {310, "AIT"},          {356, "DLTtape III"}, {357, "DLTtape IIIXT"},   {358, "DLTtape IV"},
        {365, "Optical"},      {366, "Optical"},     {367, "Optical"},         {368, "Optical"},
        {384, "9840"},         {387, "LTO-1"},       {390, "SDLTtape I"},      {392, "9940"},
        {393, "SDLT Cleaner"}, {394, "LTO-2"},       {395, "LTO Cleaner"},     {396, "LTO Cleaner"},
        {397, "LTO Cleaner"},  {398, "LTO Cleaner"}, {399, "9840 Cleaner"},    {400, "9940 Cleaner"},
        {402, "DLT Cleaner"},  {403, "VXA-1"},       {404, "VXA-2"},           {405, "AIT-2"},
        {406, "AIT-3"},        {407, "DLTtape VS1"}, {409, "SuperAIT"},        {410, "SDLTtape II"},
        {411, "K7X6-1"},       {412, "K7X6-1"},      {414, "AIT-E"},           {415, "AIT-1 Turbo"},
        {416, "AIT-4"},        {417, "LTO-3"},       {418, "AIT-2 Turbo"},     {419, "K7X6-2"},
        {420, "K7X6-2"},       {421, "T10000A"},     {422, "T10000A Cleaner"}, {423, "AIT-3Ex"},
        {424, "SDLTtape II"},  {425, "DLTtape S4"},  {426, "DLTtape S4"},      {427, "LTO-4"},
        {428, "AIT-5"},        {429, "DDS6"},        {430, "LTO-5"},           {431, "K7X6-3"},
        {432, "K7X6-3"},       {433, "T10000C"},     {434, "T10000C Cleaner"}, {435, "T10000 Cleaner"},
        {436, "LTO-6"},        {437, "LTO-7"},       {438, "LTO-8"},           {439, "LTO-9"}};
    // find() adds no entry for a missing code. For example, 408 lies between two known codes but
    // has no row, so it ends as "Unknown", as 0 does.
    const auto at = names.find(mediaType);
    return at == names.end() ? "Unknown" : at->second;
}
