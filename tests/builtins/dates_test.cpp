#include <cmath>
#include <cstdlib>
#include <ctime>

#include "builtins/dates.h"
#include "builtins/library_calls.h"
#include "support/fake_clock.h"

namespace {

class Dates : public Library {
  protected:
    Dates() { Date_UseLocalTime = false; }
    ~Dates() override { Date_UseLocalTime = true; }
};

Value Date(int year, int month, int day, int hour = 0, int minute = 0, int second = 0) {
    return Call("date_create_datetime", {year, month, day, hour, minute, second});
}

const std::string TOO_EARLY =
    "error: invalid date conversion - dates earlier than 1 Jan 1970 will be incorrect";

} // namespace

TEST_F(Dates, MadeFromTheirParts) {
    EXPECT_DOUBLE_EQ(Date(1970, 1, 1).real, 25569 + 0.5 / 86400);
    EXPECT_EQ(Show(Date(2024, 2, 30)), Show(Date(2024, 3, 1)));
    Check({
        {"date_create_datetime", {1969, 12, 31, 23, 59, 59}, TOO_EARLY},
        {"date_create_datetime", {1800, 1, 1, 0, 0, 0}, TOO_EARLY},
        {"date_valid_datetime", {1969, 12, 31, 23, 59, 59}, "0"},
        {"date_valid_datetime", {2024, 2, 29, 0, 0, 0}, "1"},
        {"date_valid_datetime", {2023, 2, 29, 0, 0, 0}, "0"},
        {"date_valid_datetime", {2100, 2, 29, 0, 0, 0}, "0"},
        {"date_valid_datetime", {2024, 13, 1, 0, 0, 0}, "0"},
        {"date_valid_datetime", {2024, 12, 31, 23, 59, 60}, "0"},
    });
}

TEST_F(Dates, PartsOfADate) {
    const Value date = Date(2024, 12, 31, 13, 14, 15); // a Tuesday
    const Value early = 25568, first = 25569;          // around the beginning of 1970
    Check({
        {"date_get_year", {date}, "2024"},
        {"date_get_month", {date}, "12"},
        {"date_get_day", {date}, "31"},
        {"date_get_hour", {date}, "13"},
        {"date_get_minute", {date}, "14"},
        {"date_get_second", {date}, "15"},
        {"date_get_weekday", {date}, "2"},
        {"date_get_week", {Date(2023, 1, 6)}, "0"},
        {"date_get_week", {Date(2023, 1, 7)}, "1"},
        {"date_get_day_of_year", {date}, "366"},
        {"date_get_hour_of_year", {date}, "8773"},
        {"date_get_minute_of_year", {date}, "526394"},
        {"date_get_second_of_year", {date}, "31583655"},
        {"date_days_in_month", {Date(2024, 2, 1)}, "29"},
        {"date_days_in_year", {date}, "366"},
        {"date_leap_year", {Date(2100, 1, 1)}, "0"},
        {"date_date_of", {45000.75}, "45000"},
        {"date_time_of", {45000.75}, "0.75"},
        {"date_datetime_string", {date}, "'Tue Dec 31 13:14:15 2024'"},
        {"date_date_string", {date}, "'12/31/24'"},
        {"date_time_string", {date}, "'13:14:15'"},

        {"date_get_year", {first}, "1970"},
        {"date_get_year", {early}, "-1"},
        {"date_get_day_of_year", {early}, "0"},
        {"date_days_in_month", {early}, "0"},
        {"date_days_in_year", {early}, "365"},
        {"date_leap_year", {early}, "0"},
        {"date_inc_day", {early, 5}, "-1"},
        {"date_inc_day", {first, -1}, "-1"},
        {"date_date_string", {early}, "'invalid time'"},
        {"date_date_string", {NAN}, "'invalid time'"},
        {"date_get_year", {1e300}, "-1"},
    });
}

TEST_F(Dates, StepsAndSpans) {
    const auto after = [](const char* step, const Value& date, int count) {
        return Show(Call("date_datetime_string", {Call(step, {date, count})}));
    };
    EXPECT_EQ(after("date_inc_month", Date(2023, 1, 31), 1), "'Fri Mar  3 00:00:00 2023'");
    EXPECT_EQ(after("date_inc_year", Date(2024, 2, 29), -1), "'Wed Mar  1 00:00:00 2023'");
    EXPECT_EQ(after("date_inc_week", Date(2023, 1, 31), 2), "'Tue Feb 14 00:00:00 2023'");
    EXPECT_EQ(after("date_inc_second", Date(2023, 12, 31, 23, 59, 59), 1), "'Mon Jan  1 00:00:00 2024'");
    Check({
        {"date_year_span", {100, 100 + 365.25}, "1"},
        {"date_month_span", {130.4375, 100}, "1"},
        {"date_week_span", {100, 107}, "1"},
        {"date_minute_span", {100.5, 100}, "720"},
        {"date_second_span", {100, 100 + 0.5 / 86400}, "0.5"},
        {"date_compare_datetime", {1, 2}, "-1"},
        {"date_compare_date", {5.1, 5.9}, "0"},
        {"date_compare_time", {7.25, 9}, "1"},
    });
}

TEST_F(Dates, CountdownsSkipNoWholeUnit) {
    const Value from = Date(2026, 12, 29, 10);
    for (const std::string unit : {"second", "minute", "hour", "day", "week"})
        for (int count = 0; count < 300; ++count) {
            const Value to = Call(("date_inc_" + unit).c_str(), {from, count});
            ASSERT_EQ(Call(("date_" + unit + "_span").c_str(), {to, from}).real, count) << unit;
        }
}

TEST_F(Dates, TheGameChoosesTheTimeZone) {
    const HostFakeClock clock(1'700'000'000); // 14 November 2023, 22:13:20 UTC
    const Value now = Call("date_current_datetime");
    const std::string zoneBefore = std::getenv("TZ") ? std::getenv("TZ") : "";
    setenv("TZ", "XYZ-5", true); // five hours ahead
    tzset();
    Check({
        {"date_get_timezone", {}, "1"},
        {"date_get_hour", {now}, "22"},
        {"date_set_timezone", {0}, "0"},
        {"date_get_timezone", {}, "0"},
        {"date_get_hour", {now}, "3"},
        {"date_get_day", {now}, "15"},
        {"date_is_today", {now}, "1"},
        {"date_is_today", {Call("date_inc_hour", {now, -4})}, "0"},
        {"date_get_month", {Call("date_inc_month", {Date(2023, 7, 1), 1})}, "8"},
        {"date_get_day", {Call("date_inc_year", {Date(2024, 3, 1), 1})}, "1"},
    });
    EXPECT_EQ(Date_CurrentTime().tm_hour, 3);
    EXPECT_EQ(Show(Date(2023, 11, 15, 3, 13, 20)), Show(now));
    zoneBefore.empty() ? unsetenv("TZ") : setenv("TZ", zoneBefore.c_str(), true);
    tzset();
}
