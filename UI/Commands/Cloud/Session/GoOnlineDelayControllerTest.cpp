/*
 * Registers a unit test that takes one delay calculator through a fixed sequence of calls. The
 * calculator keeps its state between calls, so the order of the assertions matters: an expected
 * delay depends on the calls made before it.
 */
#include "Platform/Base/Test/UnitTest.h"
#include "UI/Commands/Cloud/Session/OnlineStatusControllerImpl.h"

namespace Ku {

/// Tests that the delays between attempts grow with each failure up to a limit, and are short after a reset.
class TestGoOnlineDelayControllerTest : public Ks::UnitTest {
public:
    TestGoOnlineDelayControllerTest() : UnitTest("CloudSession", "GoOnlineDelayControllerTest") {}

protected:
    void run() override {
        using Delay = GoOnlineDelayController;
        Delay delayController;
        const auto isReset = [&] {
            Assert(delayController.maxWithReset() == Delay::MAX_DELAY,
                   "delayController.maxWithReset() == MAX_DELAY");
        };
        const auto isNext = [&](unsigned seconds, const char* text) {
            Assert(delayController.veltraServiceDownWithUpdate() == seconds,
                   Ks::HString("delayController.veltraServiceDownWithUpdate() == ") + text);
        };
        constexpr unsigned first = Delay::VELTRASERVICEDOWN_DEFAULT_DELAY;
        isReset();
        // Each pass resets first, so both expect 60 seconds. Without the reset, the second pass
        // would get 90.
        for (int i = 0; i < 2; ++i) {
            isReset();
            isNext(first, "VELTRASERVICEDOWN_DEFAULT_DELAY");
        }
        // There is no reset from here on, so the delays grow to 90, 120 and 150.
        isNext(first + Delay::DELAY_CHANGE, "(VELTRASERVICEDOWN_DEFAULT_DELAY + DELAY_CHANGE)");
        isNext(first + Delay::DELAY_CHANGE * 2, "(VELTRASERVICEDOWN_DEFAULT_DELAY + DELAY_CHANGE * 2)");
        isNext(first + Delay::DELAY_CHANGE * 3, "(VELTRASERVICEDOWN_DEFAULT_DELAY + DELAY_CHANGE * 3)");
        // 60 + 4 * 30 is exactly 180.
        isNext(Delay::MAX_DELAY, "MAX_DELAY");
        isReset();
    }
};

static TestGoOnlineDelayControllerTest goOnlineDelayControllerTest;

}  // namespace Ku
