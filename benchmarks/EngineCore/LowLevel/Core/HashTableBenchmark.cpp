#include "EngineCore/LowLevel/Core/HashTable.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <map>
#include <random>
#include <string>
#include <vector>

namespace Corvane::EngineCore {

namespace {

constexpr int kCount = 10000;

/// Names as games have them, in random order.
std::vector<std::string> MakeKeys(const std::string& prefix) {
    std::vector<std::string> keys;
    for (int i = 0; i < kCount; ++i) keys.push_back(prefix + std::to_string(i * 7));
    std::shuffle(keys.begin(), keys.end(), std::mt19937(1));
    return keys;
}

const char* const kPrefixes[] = {"tree_", "Resources/Textures/Forest/"};

void FindInStringHashTable(benchmark::State& state) {
    StringHashTable<int> table;
    std::vector<String> keys;
    for (const std::string& key : MakeKeys(kPrefixes[state.range(0)])) {
        keys.emplace_back(key.c_str());
        table.Add(keys.back(), int(keys.size()));
    }
    size_t next = 0;
    for (auto _ : state) benchmark::DoNotOptimize(table.Get(keys[next++ % kCount]));
}

void FindInMap(benchmark::State& state) {
    std::map<std::string, int> map;
    const std::vector<std::string> keys = MakeKeys(kPrefixes[state.range(0)]);
    for (size_t i = 0; i < keys.size(); ++i) map[keys[i]] = int(i);
    size_t next = 0;
    for (auto _ : state) benchmark::DoNotOptimize(map.find(keys[next++ % kCount]));
}

BENCHMARK(FindInStringHashTable)->Arg(0)->Arg(1);
BENCHMARK(FindInMap)->Arg(0)->Arg(1);

}  // namespace

}  // namespace Corvane::EngineCore
