#include "app/storage/DateText.h"

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <utility>

namespace {
std::tm localTime(std::time_t time) {
    std::tm parts{};
    localtime_r(&time, &parts);
    return parts;
}

bool sameDay(const std::tm& a, const std::tm& b) { return a.tm_year == b.tm_year && a.tm_yday == b.tm_yday; }
}

std::string relativeDate(Date date) {
    static constexpr const char* months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    const std::tm day = localTime(std::chrono::system_clock::to_time_t(date)), today = localTime(std::time(nullptr));
    std::tm noonBefore = today;   // days can have 23 hours
    noonBefore.tm_mday -= 1, noonBefore.tm_hour = 12, noonBefore.tm_isdst = -1;
    const std::tm yesterday = localTime(std::mktime(&noonBefore));
    char text[80];
    if (sameDay(day, today)) std::snprintf(text, sizeof text, "Today, %02d:%02d", day.tm_hour, day.tm_min);
    else if (sameDay(day, yesterday)) std::snprintf(text, sizeof text, "Yesterday, %02d:%02d", day.tm_hour, day.tm_min);
    else std::snprintf(text, sizeof text, "%d %s %d, %02d:%02d", day.tm_mday, months[day.tm_mon], day.tm_year + 1900, day.tm_hour, day.tm_min);
    return text;
}

std::optional<Date> dateOfName(const std::string& name) {
    constexpr size_t length = std::char_traits<char>::length("2026_12_25_23_11_09");
    std::tm parts{};
    const std::string stamp = name.substr(0, length);
    const char* end = strptime(stamp.c_str(), "%Y_%m_%d_%H_%M_%S", &parts);
    if (stamp.size() != length || !end || *end) return {};
    // One of several in a second: "…_093". A copy, and the copy of one: "…_09_2", "…_09_2_2".
    int place = 0, number = 0;
    for (const char c : name.substr(length)) {
        if (c != '_' && (c < '0' || c > '9')) return {};
        if (c == '_') place += std::exchange(number, 0);
        else number = std::min(10 * number + c - '0', 999);
    }
    parts.tm_isdst = -1;
    const std::time_t time = std::mktime(&parts);
    if (time < 0) return {};
    return std::chrono::system_clock::from_time_t(time) + std::chrono::milliseconds(place + number);
}
