#include "EngineCore/HighLevel/Animation/AnimCurve.h"

#include <algorithm>
#include <cstring>

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

namespace {

/// By type: a frame and a value.
constexpr uint8_t kKeySizes[] = {0, 16, 20, 8, 12, 20};

template <typename T>
constexpr AnimCurve::KeyType kTypeOf = AnimCurve::kNoKeys;
template <>
constexpr AnimCurve::KeyType kTypeOf<Vector3> = AnimCurve::kVector3;
template <>
constexpr AnimCurve::KeyType kTypeOf<Quaternion> = AnimCurve::kQuaternion;
template <>
constexpr AnimCurve::KeyType kTypeOf<float> = AnimCurve::kNumber;
template <>
constexpr AnimCurve::KeyType kTypeOf<Vector2> = AnimCurve::kVector2;
template <>
constexpr AnimCurve::KeyType kTypeOf<Vector4> = AnimCurve::kVector4;

template <typename T>
T Interpolate(const T& from, const T& to, float factor) {
    if constexpr (std::is_same_v<T, Quaternion>)
        return Quaternion::Interpolate(from, to, factor);
    else
        return from + (to - from) * factor;
}

}  // namespace

void AnimCurve::SetKeyType(KeyType type) {
    m_keyType = type;
    m_keySize = type < std::size(kKeySizes) ? kKeySizes[type] : 0;
}

uint32_t AnimCurve::GetFrame(uint32_t key) const {
    uint32_t frame = 0;
    if (key < m_keyCount) std::memcpy(&frame, m_keys.GetData() + size_t(key) * m_keySize, sizeof(frame));
    return frame;
}

void AnimCurve::OnKeysChanged() {
    m_keyCount = m_keySize ? m_keys.GetSize() / m_keySize : 0;
    m_keysPerFrame = float(m_keyCount) * Math::InvIfNotNull(float(GetLastFrame()) - float(GetFirstFrame()));
}

uint32_t AnimCurve::CountKeysBefore(uint64_t frame) const {
    uint32_t count = m_keyCount;
    // New keys mostly come last.
    while (count > 0 && GetFrame(count - 1) >= frame) --count;
    return count;
}

template <typename T>
bool AnimCurve::AddKey(uint32_t frame, const T& value) {
    if (m_keyCount == 0) {
        SetKeyType(kTypeOf<T>);
        m_keys.Empty(false);
    }
    if (m_keyType != kTypeOf<T>) return false;
    Key<T> key = {frame, value};
    if constexpr (std::is_same_v<T, Quaternion>) key.value.Normalize();
    // The buffer grows by just what it must, which would copy it for every key.
    if (m_keys.GetSize() == m_keys.GetCapacity()) m_keys.Reserve(2 * m_keys.GetSize());
    const uint32_t place = CountKeysBefore(uint64_t(frame) + 1);
    if (!m_keys.InsertDataAt(sizeof(key), &key, place * m_keySize)) return false;
    OnKeysChanged();
    return true;
}

template <typename T>
bool AnimCurve::SetKey(uint32_t frame, const T& value) {
    const uint32_t key = CountKeysBefore(frame);
    if (m_keyType == kTypeOf<T> && key < m_keyCount && GetFrame(key) == frame) RemoveKeyAt(key);
    return AddKey(frame, value);
}

void AnimCurve::RemoveKeyAt(uint32_t key) {
    if (key >= m_keyCount) return;
    m_keys.RemoveMid(key * m_keySize, (key + 1) * m_keySize);
    OnKeysChanged();
}

bool AnimCurve::Scale(float factor) {
    if (m_keySize == 0 || m_keyType == kQuaternion) return false;
    const uint32_t count = m_keySize / sizeof(float);
    auto* keys = reinterpret_cast<float*>(m_keys.GetData());
    // Each key begins with its frame.
    for (uint32_t i = 0; i < m_keyCount * count; ++i) {
        if (i % count != 0) keys[i] *= factor;
    }
    return true;
}

void AnimCurve::Optimize() {
    const auto areEqual = [this](uint32_t a, uint32_t b) {
        const uint8_t* values = m_keys.GetData() + sizeof(uint32_t);
        return std::memcmp(values + a * m_keySize, values + b * m_keySize, m_keySize - sizeof(uint32_t)) == 0;
    };
    if (m_keyCount < 3) return;
    uint32_t count = 1;
    for (uint32_t i = 1; i < m_keyCount; ++i) {
        if (i + 1 < m_keyCount && areEqual(count - 1, i) && areEqual(i, i + 1)) continue;
        std::memmove(m_keys.GetData() + count++ * m_keySize, m_keys.GetData() + i * m_keySize, m_keySize);
    }
    m_keys.SetDataSize(count * m_keySize);
    OnKeysChanged();
}

void AnimCurve::MakeRotationsContinuous() {
    if (m_keyType != kQuaternion) return;
    auto* keys = reinterpret_cast<Key<Quaternion>*>(m_keys.GetData());
    for (uint32_t i = 1; i < m_keyCount; ++i) {
        Quaternion& q = keys[i].value;
        if (q.Dot(keys[i - 1].value) < 0) q = {-q.x, -q.y, -q.z, -q.w};
    }
}

template <typename T>
uint32_t AnimCurve::FindKey(const Key<T>* keys, float time) const {
    const uint32_t last = m_keyCount - 1;
    const auto isBefore = [=](uint32_t key) { return time < float(keys[key].frame); };

    // Most keys lie at equal distances.
    const float guess = std::max((time - float(keys[0].frame)) * m_keysPerFrame, 0.0f);
    uint32_t index = guess < float(last) ? uint32_t(guess) : last;
    if (index > 0 && isBefore(index))
        --index;
    else if (index < last && !isBefore(index + 1))
        ++index;
    if (!isBefore(index) && (index == last || isBefore(index + 1))) return index;

    const Key<T>* next = std::upper_bound(keys + 1, keys + m_keyCount, time,
                                          [](float t, const Key<T>& key) { return t < float(key.frame); });
    return uint32_t(next - keys) - 1;
}

template <typename T>
bool AnimCurve::Evaluate(float time, T& value) const {
    if (m_keyType != kTypeOf<T> || m_keyCount == 0) return false;
    const auto* keys = reinterpret_cast<const Key<T>*>(m_keys.GetData());
    const uint32_t index = FindKey(keys, time);
    const Key<T>& from = keys[index];
    const float step = time - float(from.frame);
    value = from.value;
    if (index == m_keyCount - 1 || !(step > 0)) return true;
    const Key<T>& to = keys[index + 1];
    value = Interpolate(from.value, to.value, std::min(step / (float(to.frame) - float(from.frame)), 1.0f));
    return true;
}

bool AnimCurve::Load(File& file, uint8_t version) {
    if (!file.BeginReadSection()) return false;
    KeyType type;
    uint32_t size;
    file >> type >> size;
    SetKeyType(type);
    m_keys.Empty(false);
    if (!file.CanHold(size, 1)) {
        Log::WarningF(Log::kLoadSave, "Animation '%s' has a track without its keys",
                      file.GetPath().GetText());
    } else if (version >= 4 || m_keySize == 0) {
        if (m_keys.AddData(size, nullptr)) file.ReadBuffer(m_keys.GetData(), 1, size);
    } else {
        LoadShortKeys(file, size);
    }
    file.EndReadSection();
    OnKeysChanged();
    return true;
}

void AnimCurve::LoadShortKeys(File& file, uint32_t size) {
    const uint32_t valueSize = m_keySize - sizeof(uint32_t);
    const uint32_t count = size / (sizeof(uint16_t) + valueSize);
    if (!m_keys.AddData(count * m_keySize, nullptr)) return;
    uint8_t* key = m_keys.GetData();
    for (uint32_t i = 0; i < count; ++i, key += m_keySize) {
        uint16_t shortFrame;
        file >> shortFrame;
        const uint32_t frame = shortFrame;
        std::memcpy(key, &frame, sizeof(frame));
        file.ReadBuffer(key + sizeof(frame), 1, valueSize);
    }
}

bool AnimCurve::Save(File& file) const {
    if (!file.BeginWriteSection()) return false;
    file << m_keyType << m_keys.GetSize();
    file.WriteBuffer(m_keys.GetData(), 1, m_keys.GetSize());
    file.EndWriteSection();
    return true;
}

#define CORVANE_KEYS_OF(T)                               \
    template bool AnimCurve::AddKey(uint32_t, const T&); \
    template bool AnimCurve::SetKey(uint32_t, const T&); \
    template bool AnimCurve::Evaluate(float, T&) const;
CORVANE_KEYS_OF(float)
CORVANE_KEYS_OF(Vector2)
CORVANE_KEYS_OF(Vector3)
CORVANE_KEYS_OF(Vector4)
CORVANE_KEYS_OF(Quaternion)
#undef CORVANE_KEYS_OF

}  // namespace Corvane::EngineCore
