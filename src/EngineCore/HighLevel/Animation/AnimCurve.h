#pragma once

#include "EngineCore/LowLevel/Core/File.h"
#include "EngineCore/LowLevel/Core/Quaternion.h"
#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Core/Vector4.h"

namespace Corvane::EngineCore {

/// A number, a vector or a rotation that changes over time, given by keys.
class AnimCurve {
public:
    /// What the keys hold. Those of an unknown type do nothing, and are saved as they came.
    enum KeyType : uint8_t {
        kNoKeys = 0,
        kVector3 = 1,
        kQuaternion = 2,
        kNumber = 3,
        kVector2 = 4,
        kVector4 = 5,
    };

    uint32_t GetKeyCount() const { return m_keyCount; }
    /// The frames of the first and of the last key; 0 without keys.
    uint32_t GetFirstFrame() const { return GetFrame(0); }
    uint32_t GetLastFrame() const { return GetFrame(m_keyCount - 1); }

    // For numbers, vectors and quaternions.

    /// Adds a key behind all up to its frame; the first one decides the type. False for another type.
    template <typename T>
    bool AddKey(uint32_t frame, const T& value);
    /// Replaces the key of that frame, if there is one.
    template <typename T>
    bool SetKey(uint32_t frame, const T& value);
    /// The value at a time in frames; before the first key and after the last one it stands still. False,
    /// without a change, when the keys are of another type or there are none.
    template <typename T>
    bool Evaluate(float time, T& value) const;

    void RemoveKeyAt(uint32_t key);
    /// Makes numbers greater and vectors longer. False for rotations.
    bool Scale(float factor);
    /// Removes keys between others of the same value.
    void Optimize();
    /// Gives each rotation that of its two quaternions which lies nearer to the key before.
    void MakeRotationsContinuous();

    uint32_t ComputeSystemMemoryUsed() const { return m_keys.GetSize(); }
    /// `version` is that of the clip's file.
    bool Load(File& file, uint8_t version);
    bool Save(File& file) const;

private:
    template <typename T>
    struct Key {
        uint32_t frame;
        T value;
    };

    void SetKeyType(KeyType type);
    uint32_t GetFrame(uint32_t key) const;
    /// How many keys lie before a frame.
    uint32_t CountKeysBefore(uint64_t frame) const;
    /// The last key up to a time, or the first one.
    template <typename T>
    uint32_t FindKey(const Key<T>* keys, float time) const;
    void OnKeysChanged();
    /// Up to version 3 of a clip's file, frames had 16 bits.
    void LoadShortKeys(File& file, uint32_t size);

    KeyType m_keyType = kNoKeys;
    uint8_t m_keySize = 0;  ///< in bytes; 0 for an unknown type
    uint32_t m_keyCount = 0;
    float m_keysPerFrame = 0;
    Buffer m_keys;  ///< as in files: each one a frame and a value
};

}  // namespace Corvane::EngineCore
