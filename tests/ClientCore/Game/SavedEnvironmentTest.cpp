#include "ClientCore/Game/SavedEnvironment.h"

#include <gtest/gtest.h>

#include <cstring>

#include "tests/Support/TemporaryFolder.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

TEST(SavedEnvironmentTest, KnowsWhoseValueIsNewer) {
    const struct {
        /// 's' saves a digit, 't' is told one by the server, 0 being none, 'o' sends what is unsent, and 'q'
        /// quits and starts again. The game misses what a 'T' tells.
        const char* steps;
        int value;
        bool isUnsent;
    } cases[] = {
        {"s1", 1, true},
        {"t1 t2", 2, false},
        {"t1 s2 t1", 2, true},
        // Both have changed it: the later one wins.
        {"t1 s2 t3", 2, true},
        // What a game on a new device begins with is nothing new.
        {"s1 t5", 5, false},
        {"s1 s2 t1", 2, true},
        {"s1 s2 t5", 5, false},
        {"t1 s2 o t2", 2, false},
        {"t1 s2 o t1", 2, true},
        // It has arrived, and another device has gone on from there.
        {"t1 s2 o t3", 3, false},
        {"t1 s2 o q t3", 3, false},
        {"t1 s2 q t3", 2, true},
        {"t1 s0 t1", 0, true},
        {"t1 s0 o t0", 0, false},
        {"t1 t0", 0, false},
        // Whatever has been replaced here may still arrive.
        {"t1 s2 o s3 o s4 t1", 4, true},
        {"t1 s2 o s3 o s4 t2", 4, true},
        {"s1 o s2 o s3 q o t2", 3, true},
        {"s1 o s0 o s2 t0", 2, true},
        // So it may after an answer that looks as if it never had been there.
        {"t1 s2 o s1 t1 t2", 1, true},
        {"s1 o s0 t0 s3 t1", 3, true},
        {"t1 s2 o s1 o t1", 1, false},
        // It has taken one, and refuses all that come later.
        {"t1 s2 o s3 o t2 s4 o t2 s5 o t2 s3 o t2 s4 o t2 s5 o t2 s3 o t2 s4 o t2 s5 o t2", 5, true},
        // What a new device began with never arrived, and another one had the variable all the time.
        {"s1 o s2 t3", 3, false},
        // Whoever saves the same again has changed nothing.
        {"t1 T5 s1", 5, false},
        {"t1 T5 T6 s1", 6, false},
        {"t1 T0 s1", 0, false},
        {"t1 T5 s2", 2, true},
        {"t1 T5 s2 s1", 1, true},
        // What is gone on both sides can be made again.
        {"t1 T0 s0 s1", 1, true},
        {"s1 o s0 t1", 0, true},
        {"s1 s2 o s0 t2", 0, true},
    };
    const Testing::TemporaryFolder folder;
    const String path = (folder / "One.qms").c_str();
    for (const auto& [steps, value, isUnsent] : cases) {
        SavedEnvironment environment;
        SavedEnvironment::FormerValues missed;
        for (const char* step = steps; *step; ++step) {
            if (*step == 'o') environment.NoteSent();
            if (*step == 'q') {
                EXPECT_TRUE(environment.Save(path));
                missed.RemoveAll(true);
                environment = {};
                EXPECT_EQ(environment.Load(path), SavedEnvironment::kThere);
            }
            if (!std::strchr("stT", *step)) continue;
            const char kind = *step++;
            AIVariable variable;
            if (*step != '0') variable.SetNumberValue(float(*step - '0'));
            SavedEnvironment::Variables variables;
            if (*step != '0' || kind != 's') variables.Add("score", variable);
            if (kind == 's')
                environment.TakeFromUser(variables, {"*"}, missed);
            else
                environment.TakeFromServer(variables, {"score"}, missed);
            if (kind == 't') missed.RemoveAll(true);
        }
        const AIVariable* score = environment.variables.Get("score");
        EXPECT_EQ(score ? int(score->GetNumberValue()) : 0, value) << steps;
        EXPECT_EQ(environment.GetUnsentNames().contains("score"), isUnsent) << steps;
    }
}

}  // namespace Corvane::ClientCore
