#include "app/storage/AppSettings.h"

#include "core/base/NumberText.h"

#include <cmath>
#include <limits>

using Value = Preferences::Value;

namespace {
bool phone = false;

std::vector<const AnySetting*>& registered() {
    static std::vector<const AnySetting*> settings;
    return settings;
}

template <class T>
std::optional<T> convert(const Value& value) {
    auto* integer = std::get_if<int64_t>(&value);
    auto* real = std::get_if<double>(&value);
    if constexpr (std::is_same_v<T, bool> || std::is_same_v<T, std::string>) {
        auto* same = std::get_if<T>(&value);
        return same ? std::optional<T>(*same) : std::nullopt;
    } else if constexpr (std::is_same_v<T, Date>) {
        if (!integer && !real) return {};
        std::chrono::duration<double> seconds(real ? *real : double(*integer));
        if (std::abs(seconds.count()) > 1e10) return {};
        return Date(std::chrono::duration_cast<Date::duration>(seconds));
    } else if constexpr (std::is_floating_point_v<T>) {
        if (!integer && !real) return {};
        T number = T(real ? *real : double(*integer));
        return std::isfinite(number) ? std::optional<T>(number) : std::nullopt;
    } else {
        // 12.0 is whole, 12.5 isn't.
        if (real && *real == std::floor(*real) && std::abs(*real) < 0x1p63) return convert<T>(int64_t(*real));
        if (!integer || *integer < int64_t(std::numeric_limits<T>::min())) return {};
        if (*integer > int64_t(std::numeric_limits<T>::max())) return {};
        return T(*integer);
    }
}

template <class T>
Value stored(const T& value) {
    if constexpr (std::is_same_v<T, Date>) return std::chrono::duration<double>(value.time_since_epoch()).count();
    else if constexpr (std::is_floating_point_v<T>) return double(value);
    else if constexpr (std::is_same_v<T, uint32_t>) return int64_t(value);
    else return value;
}
}

bool AppUI::isPhone() { return phone; }
void AppUI::setPhone(bool isPhone) { phone = isPhone; }

AnySetting::AnySetting(std::string name) : key(std::move(name)) { registered().push_back(this); }

template <class T>
std::optional<T> UserDefaultsBacked<T>::chosen() const {
    auto value = Preferences::standard().value(key);
    return value ? convert<T>(*value) : std::nullopt;
}

template <class T>
T UserDefaultsBacked<T>::get() const {
    auto value = chosen();
    return value ? *value : default_();
}

template <class T>
void UserDefaultsBacked<T>::set(const T& value) { Preferences::standard().set(key, stored(value)); }

template <class T>
void UserDefaultsBacked<T>::forget() { Preferences::standard().remove(key); }

template <class T>
std::optional<Value> UserDefaultsBacked<T>::parse(const std::string& text) const {
    if constexpr (std::is_same_v<T, std::string>) return text;
    if constexpr (std::is_same_v<T, bool>) return text == "true" ? std::optional<Value>(true) : text == "false" ? std::optional<Value>(false) : std::nullopt;
    double number = 0;
    if (!parseNumber(text, number)) return {};
    auto fits = convert<T>(number);
    return fits ? std::optional<Value>(stored(*fits)) : std::nullopt;
}

template <class T>
const char* UserDefaultsBacked<T>::kind() const {
    if (std::is_same_v<T, bool>) return "true or false";
    if (std::is_same_v<T, std::string>) return "a text";
    if (std::is_same_v<T, Date>) return "seconds since 1970";
    return std::is_floating_point_v<T> ? "a number" : "a whole number";
}

template class UserDefaultsBacked<bool>;
template class UserDefaultsBacked<uint32_t>;
template class UserDefaultsBacked<int64_t>;
template class UserDefaultsBacked<float>;
template class UserDefaultsBacked<double>;
template class UserDefaultsBacked<std::string>;
template class UserDefaultsBacked<Date>;

void AppSettings::resetSurveyViewCount() {
    surveyViewCountUntilShow.set(surveyViewCountUntilShowDefault.get());
    surveyRemindLastEnabled.set(false);
}

const std::vector<const AnySetting*>& AppSettings::all() { return registered(); }

const AnySetting* AppSettings::find(const std::string& key) {
    for (const AnySetting* setting : all()) if (setting->key == key) return setting;
    return nullptr;
}
