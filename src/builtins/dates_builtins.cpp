// Dates for game code: days since 30 December 1899, with the time of day as fraction. Dates before 1970 are
// refused: each function has an answer for them.
#include <algorithm>
#include <cmath>
#include <optional>
#include <string>

#include "builtins/builtin_tables.h"
#include "builtins/dates.h"
#include "core/start_value.h"
#include "host/os/clock.h"
#include "host/os/language.h"
#include "script/builtin_parameters.h"
#include "script/errors.h"

bool Date_UseLocalTime = true;
const StartValue ZoneAtStart(Date_UseLocalTime);

namespace {

constexpr int DAY_SECONDS = 86400;
constexpr int DAYS_UNTIL_1970 = 25569;

// The half second keeps the way back from ending one second early.
double FromSeconds(int64_t seconds) { return (seconds + 0.5) / DAY_SECONDS + DAYS_UNTIL_1970; }
// Negative for dates that are refused.
int64_t ToSeconds(double date) { return Real_ToInt64((date - DAYS_UNTIL_1970) * DAY_SECONDS); }

using Parts = std::optional<std::tm>; // nothing for a date that is refused

Parts BreakDown(int64_t seconds, bool local) {
    std::tm parts{};
    if (seconds < 0 || !Host_BreakDownTime(seconds, local, parts)) return std::nullopt;
    return parts;
}
Parts BreakDown(double date) { return BreakDown(ToSeconds(date), Date_UseLocalTime); }

// Fields beyond their range carry over: 30 February is a day in March.
double BuildUp(std::tm parts, bool local, double refused) {
    int64_t seconds;
    return Host_BuildTime(parts, local, seconds) && seconds >= 0 ? FromSeconds(seconds) : refused;
}

// The fields of the C library are narrower than what game code may count.
int Narrowed(int64_t number) { return static_cast<int>(std::clamp<int64_t>(number, INT32_MIN, INT32_MAX)); }

double Now() { return FromSeconds(Host_CalendarSeconds()); }

bool IsLeapYear(int year) { return year % 4 == 0 && (year % 400 == 0 || year % 100 != 0); }
int DaysInMonth(int year, int month) { // months count from 0
    constexpr int DAYS[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    return month == 1 && IsLeapYear(year) ? 29 : DAYS[month];
}

// --- making dates ------------------------------------------------------------------------------------------

double Create(int year, int month, int day, int hour, int minute, int second) {
    std::tm parts{};
    parts.tm_year = std::max(year, 1900) - 1900;
    parts.tm_mon = Narrowed(static_cast<int64_t>(month) - 1);
    parts.tm_mday = day;
    parts.tm_hour = hour;
    parts.tm_min = minute;
    parts.tm_sec = second;
    parts.tm_isdst = -1; // the C library finds out
    const double date = BuildUp(parts, Date_UseLocalTime, 0);
    if (date == 0) Error_Raise("invalid date conversion - dates earlier than 1 Jan 1970 will be incorrect");
    return date;
}

bool IsValid(int year, int month, int day, int hour, int minute, int second) {
    return year >= 1970 && month >= 1 && month <= 12 && day >= 1 && day <= DaysInMonth(year, month - 1) &&
           hour >= 0 && hour < 24 && minute >= 0 && minute < 60 && second >= 0 && second < 60;
}

template<int std::tm::*Field, int64_t Units = 1> double Advance(double date, int count, bool local) {
    Parts parts = BreakDown(ToSeconds(date), local);
    if (!parts) return -1;
    int& field = (*parts).*Field;
    field = Narrowed(field + count * Units);
    parts->tm_isdst = -1;
    return BuildUp(*parts, local, -1);
}
// The same day of another month or year, where the game's dates are.
template<int std::tm::*Field> double AdvanceCalendar(double date, int count) {
    return Advance<Field>(date, count, Date_UseLocalTime);
}
// A day more is 24 hours more, also when the clocks change.
template<int std::tm::*Field, int64_t Units = 1> double AdvanceTime(double date, int count) {
    return Advance<Field, Units>(date, count, false);
}

// --- what a date tells -------------------------------------------------------------------------------------

template<int (*Value)(const std::tm& parts), int Refused = -1> int PartOf(double date) {
    const Parts parts = BreakDown(date);
    return parts ? Value(*parts) : Refused;
}

int Year(const std::tm& parts) { return parts.tm_year + 1900; }
int Month(const std::tm& parts) { return parts.tm_mon + 1; }
int Day(const std::tm& parts) { return parts.tm_mday; }
int Hour(const std::tm& parts) { return parts.tm_hour; }
int Minute(const std::tm& parts) { return parts.tm_min; }
int Second(const std::tm& parts) { return parts.tm_sec; }
int Weekday(const std::tm& parts) { return parts.tm_wday; }
int DayOfYear(const std::tm& parts) { return parts.tm_yday + 1; }
int Week(const std::tm& parts) { return DayOfYear(parts) / 7; } // the first one has six days
int HourOfYear(const std::tm& parts) { return parts.tm_yday * 24 + parts.tm_hour; }
int MinuteOfYear(const std::tm& parts) { return HourOfYear(parts) * 60 + parts.tm_min; }
int SecondOfYear(const std::tm& parts) { return MinuteOfYear(parts) * 60 + parts.tm_sec; }
int MonthLength(const std::tm& parts) { return DaysInMonth(Year(parts), parts.tm_mon); }
int YearLength(const std::tm& parts) { return IsLeapYear(Year(parts)) ? 366 : 365; }
int IsInLeapYear(const std::tm& parts) { return IsLeapYear(Year(parts)); }

bool IsToday(double date) {
    const Parts parts = BreakDown(date);
    const std::tm today = Date_CurrentTime();
    return parts && parts->tm_year == today.tm_year && parts->tm_yday == today.tm_yday;
}

// As the player's language writes it.
template<char Form> std::string ToText(double date) {
    const Parts parts = BreakDown(date);
    if (!parts) return "invalid time";
    const HostUserLocale language;
    const char format[] = {'%', Form, 0};
    char text[1024];
    return {text, std::strftime(text, sizeof text, format, &*parts)};
}

// --- two dates ---------------------------------------------------------------------------------------------

constexpr double SECOND = 1000, MINUTE = 60 * SECOND, HOUR = 60 * MINUTE, DAY = 24 * HOUR; // milliseconds
constexpr double WEEK = 7 * DAY, YEAR = 365.25 * DAY, MONTH = YEAR / 12;
// How many units lie between them. No fraction of a day is exactly a second: without the rounding, whole
// seconds would miss their number by a hair, and countdowns skip some.
template<const double& Unit> double Span(double a, double b) {
    return std::nearbyint(std::abs(a - b) * DAY) / Unit;
}

template<class Number> int Compare(Number a, Number b) { return a == b ? 0 : a > b ? 1 : -1; }

double TimeOf(double date) {
    double day;
    return std::modf(date, &day);
}
int CompareTimes(double a, double b) { return Compare(TimeOf(a), TimeOf(b)); }
// Reading the date as a whole number is all there is to do, here and in date_compare_date. Whatever the time
// zone, the day therefore changes at midnight in UTC: games have such numbers in their saves.
int DayNumber(int date) { return date; }

// --- the time zone -----------------------------------------------------------------------------------------

constexpr int ZONE_LOCAL = 0, ZONE_UTC = 1;

int SetTimezone(int zone) {
    Date_UseLocalTime = zone == ZONE_LOCAL;
    return 0;
}
int GetTimezone() { return Date_UseLocalTime ? ZONE_LOCAL : ZONE_UTC; }

constexpr BuiltinRow TABLE[] = {
    {"date_current_datetime", PlainRoutine<Now>, 0},
    {"date_create_datetime", PlainRoutine<Create>, 6},
    {"date_valid_datetime", PlainRoutine<IsValid>, 6},
    {"date_set_timezone", PlainRoutine<SetTimezone>, 1},
    {"date_get_timezone", PlainRoutine<GetTimezone>, 0},

    {"date_inc_year", PlainRoutine<AdvanceCalendar<&std::tm::tm_year>>, 2},
    {"date_inc_month", PlainRoutine<AdvanceCalendar<&std::tm::tm_mon>>, 2},
    {"date_inc_week", PlainRoutine<AdvanceTime<&std::tm::tm_mday, 7>>, 2},
    {"date_inc_day", PlainRoutine<AdvanceTime<&std::tm::tm_mday>>, 2},
    {"date_inc_hour", PlainRoutine<AdvanceTime<&std::tm::tm_hour>>, 2},
    {"date_inc_minute", PlainRoutine<AdvanceTime<&std::tm::tm_min>>, 2},
    {"date_inc_second", PlainRoutine<AdvanceTime<&std::tm::tm_sec>>, 2},

    {"date_get_year", PlainRoutine<PartOf<Year>>, 1},
    {"date_get_month", PlainRoutine<PartOf<Month>>, 1},
    {"date_get_week", PlainRoutine<PartOf<Week>>, 1},
    {"date_get_day", PlainRoutine<PartOf<Day>>, 1},
    {"date_get_hour", PlainRoutine<PartOf<Hour>>, 1},
    {"date_get_minute", PlainRoutine<PartOf<Minute>>, 1},
    {"date_get_second", PlainRoutine<PartOf<Second>>, 1},
    {"date_get_weekday", PlainRoutine<PartOf<Weekday>>, 1},
    {"date_get_day_of_year", PlainRoutine<PartOf<DayOfYear, 0>>, 1},
    {"date_get_hour_of_year", PlainRoutine<PartOf<HourOfYear, 0>>, 1},
    {"date_get_minute_of_year", PlainRoutine<PartOf<MinuteOfYear, 0>>, 1},
    {"date_get_second_of_year", PlainRoutine<PartOf<SecondOfYear, 0>>, 1},
    {"date_days_in_month", PlainRoutine<PartOf<MonthLength, 0>>, 1},
    {"date_days_in_year", PlainRoutine<PartOf<YearLength, 365>>, 1},
    {"date_leap_year", PlainRoutine<PartOf<IsInLeapYear, 0>>, 1},
    {"date_is_today", PlainRoutine<IsToday>, 1},

    {"date_year_span", PlainRoutine<Span<YEAR>>, 2},
    {"date_month_span", PlainRoutine<Span<MONTH>>, 2},
    {"date_week_span", PlainRoutine<Span<WEEK>>, 2},
    {"date_day_span", PlainRoutine<Span<DAY>>, 2},
    {"date_hour_span", PlainRoutine<Span<HOUR>>, 2},
    {"date_minute_span", PlainRoutine<Span<MINUTE>>, 2},
    {"date_second_span", PlainRoutine<Span<SECOND>>, 2},

    {"date_compare_datetime", PlainRoutine<Compare<double>>, 2},
    {"date_compare_date", PlainRoutine<Compare<int>>, 2},
    {"date_compare_time", PlainRoutine<CompareTimes>, 2},
    {"date_date_of", PlainRoutine<DayNumber>, 1},
    {"date_time_of", PlainRoutine<TimeOf>, 1},

    {"date_datetime_string", PlainRoutine<ToText<'c'>>, 1},
    {"date_date_string", PlainRoutine<ToText<'x'>>, 1},
    {"date_time_string", PlainRoutine<ToText<'X'>>, 1},
};

} // namespace

std::tm Date_CurrentTime() {
    std::tm parts{};
    Host_BreakDownTime(Host_CalendarSeconds(), Date_UseLocalTime, parts);
    return parts;
}

BuiltinTable Date_Builtins() { return TABLE; }
