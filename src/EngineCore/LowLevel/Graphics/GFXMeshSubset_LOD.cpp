#include "EngineCore/LowLevel/Graphics/GFXMeshSubset.h"

#include <algorithm>

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Graphics/GFXIndexGroups.h"

namespace Corvane::EngineCore {

namespace {

using VB = GFXVertexBuffer;

constexpr uint32_t kNone = 0xFFFFFFFF;

/// Some planes, as what is needed to know how far a point is from all of them.
class Quadric {
public:
    void AddPlane(const Vector3& point, const Vector3& normal, double weight) {
        const double plane[4] = {normal.x, normal.y, normal.z, -double(normal.Dot(point))};
        double* sum = m_sums;
        for (int i = 0; i < 4; ++i) {
            for (int k = i; k < 4; ++k) *sum++ += weight * plane[i] * plane[k];
        }
    }
    void Add(const Quadric& other) {
        for (int i = 0; i < 10; ++i) m_sums[i] += other.m_sums[i];
    }
    /// The sum of the squared distances.
    double GetError(const Vector3& point) const {
        const double coordinates[4] = {point.x, point.y, point.z, 1};
        const double* sum = m_sums;
        double error = 0;
        for (int i = 0; i < 4; ++i) {
            for (int k = i; k < 4; ++k) error += *sum++ * coordinates[i] * coordinates[k] * (i == k ? 1 : 2);
        }
        return error;
    }

private:
    /// The upper half of a symmetric matrix.
    double m_sums[10] = {};
};

/// Takes triangles away by moving vertices onto their neighbours. The vertices themselves stay where they
/// are, and those on a border keep their triangles.
class Simplifier {
public:
    /// Takes the triangles over. False without memory.
    bool Start(const VB& vertices, Array<uint32_t>&& corners) {
        m_vertices = &vertices;
        m_hasNormals = vertices.Has(VB::kNormal);
        m_corners = std::move(corners);
        const uint32_t count = vertices.GetCount();
        if (m_quadrics.AddEmpty(count) == kNone || m_isOnBorder.AddEmpty(count) == kNone ||
            m_isSettled.AddEmpty(count) == kNone || m_targets.AddEmpty(count) == kNone ||
            !m_moves.Reserve(count) || !m_cornersAt.Build(m_corners, count))
            return false;
        for (uint32_t corner = 0; corner < m_corners.GetCount(); corner += 3) AddPlane(corner);
        // An edge that only one triangle has lies on the border.
        for (uint32_t corner = 0; corner < m_corners.GetCount(); ++corner) {
            const uint32_t a = m_corners[corner], b = GetNext(corner);
            if (CountCommonTriangles(a, b) < 2) m_isOnBorder[a] = m_isOnBorder[b] = true;
        }
        return true;
    }

    /// Removes some of the vertices that will be missed least. False when none can go.
    bool RunPass(uint32_t triangleGoal) {
        const uint32_t oldCount = m_corners.GetCount();
        if (!m_cornersAt.Build(m_corners, m_vertices->GetCount())) return false;
        FindMoves();
        std::sort(m_moves.begin(), m_moves.end());
        ApplyMoves((oldCount / 3 - triangleGoal + 1) / 2);
        RemoveFlatTriangles();
        return m_corners.GetCount() < oldCount;
    }

    const Array<uint32_t>& GetCorners() const { return m_corners; }
    /// Those that could still go.
    uint32_t CountEdges() {
        if (!m_cornersAt.Build(m_corners, m_vertices->GetCount())) return 0;
        const auto canGo = [this](uint32_t vertex, uint32_t target) {
            return !m_isOnBorder[vertex] && CanMove(vertex, target);
        };
        uint32_t count = 0;
        // Two triangles have each edge, in opposite directions.
        for (uint32_t corner = 0; corner < m_corners.GetCount(); ++corner) {
            const uint32_t a = m_corners[corner], b = GetNext(corner);
            count += canGo(a, b) && (a < b || !canGo(b, a));
        }
        return count;
    }

private:
    /// Of a vertex onto another one.
    struct Move {
        float cost = Math::kLargest;
        uint32_t vertex = kNone;
        uint32_t target = kNone;

        bool operator<(const Move& other) const {
            return cost != other.cost ? cost < other.cost : vertex < other.vertex;
        }
    };

    uint32_t GetNext(uint32_t corner) const { return m_corners[corner % 3 == 2 ? corner - 2 : corner + 1]; }
    uint32_t GetPrevious(uint32_t corner) const {
        return m_corners[corner % 3 == 0 ? corner + 2 : corner - 1];
    }
    const Vector3& GetPosition(uint32_t vertex) const {
        return m_vertices->Get<Vector3>(VB::kPosition, vertex);
    }

    const Vector3& GetNormal(uint32_t vertex) const { return m_vertices->Get<Vector3>(VB::kNormal, vertex); }

    void AddPlane(uint32_t corner) {
        const Vector3& point = GetPosition(m_corners[corner]);
        Vector3 normal =
            (GetPosition(m_corners[corner + 1]) - point).Cross(GetPosition(m_corners[corner + 2]) - point);
        const float area = normal.Length() / 2;
        if (!(area > 0)) return;
        normal *= 0.5f / area;
        for (int i = 0; i < 3; ++i) m_quadrics[m_corners[corner + i]].AddPlane(point, normal, area);
    }

    uint32_t CountCommonTriangles(uint32_t a, uint32_t b) const {
        if (m_cornersAt[a].size() > m_cornersAt[b].size()) std::swap(a, b);
        uint32_t count = 0;
        for (uint32_t corner : m_cornersAt[a]) count += GetNext(corner) == b || GetPrevious(corner) == b;
        return count;
    }

    /// The best move of each vertex that has one.
    void FindMoves() {
        m_moves.RemoveAll(false);
        for (uint32_t vertex = 0; vertex < m_vertices->GetCount(); ++vertex) {
            if (m_isOnBorder[vertex]) continue;
            Move best;
            for (uint32_t corner : m_cornersAt[vertex]) {
                const uint32_t target = GetNext(corner);
                const float cost = GetCost(vertex, target);
                if (cost < best.cost && CanMove(vertex, target)) best = {cost, vertex, target};
            }
            if (best.vertex != kNone) m_moves.Add(best);
        }
    }

    /// How much the shape changes, and the light on it. Where neither does, short ways are better: they leave
    /// rounder triangles.
    float GetCost(uint32_t vertex, uint32_t target) const {
        constexpr float kLengthShare = 1e-5f, kLightShare = 10;
        const float squaredLength = (GetPosition(target) - GetPosition(vertex)).SquaredLength();
        const float cost = float(std::abs(m_quadrics[vertex].GetError(GetPosition(target)))) +
                           kLengthShare * squaredLength * squaredLength;
        if (!m_hasNormals) return cost;
        return cost * (1 + kLightShare * (1 - GetNormal(vertex).Dot(GetNormal(target))));
    }

    /// Whether no triangle turns over, and none comes to lie on another.
    bool CanMove(uint32_t vertex, uint32_t target) const {
        constexpr float kMaxTurn = 0.25f, kMaxTilt = 0.5f;
        uint32_t commonNeighbours = 0;
        for (uint32_t corner : m_cornersAt[vertex]) {
            const uint32_t next = GetNext(corner), previous = GetPrevious(corner);
            if (next == target || previous == target) continue;
            // Of the two neighbours that both must have, one is seen from here.
            if (CountCommonTriangles(next, target) > 0 && ++commonNeighbours > 1) return false;
            const Vector3& start = GetPosition(next);
            const Vector3 side = GetPosition(previous) - start;
            const Vector3 oldNormal = side.Cross(GetPosition(vertex) - start);
            const Vector3 newNormal = side.Cross(GetPosition(target) - start);
            if (oldNormal == Vector3()) continue;
            if (GetCosine(oldNormal, newNormal) <= kMaxTurn) return false;
            // Many small turns would leave a triangle on edge, too.
            if (!m_hasNormals) continue;
            const Vector3 light = GetNormal(next) + GetNormal(previous);
            const float tilt = GetCosine(newNormal, light + GetNormal(target));
            if (tilt < kMaxTilt && tilt < GetCosine(oldNormal, light + GetNormal(vertex))) return false;
        }
        return true;
    }
    static float GetCosine(const Vector3& a, const Vector3& b) {
        const float squaredLengths = a.SquaredLength() * b.SquaredLength();
        return squaredLengths > 0 ? a.Dot(b) / std::sqrt(squaredLengths) : 0;
    }

    void ApplyMoves(uint32_t limit) {
        for (uint32_t i = 0; i < m_targets.GetCount(); ++i) {
            m_targets[i] = i;
            m_isSettled[i] = false;
        }
        // Better moves may come with the next pass.
        const uint32_t firstHalf = m_moves.GetCount() / 2;
        uint32_t count = 0;
        for (uint32_t i = 0; i < m_moves.GetCount() && count < limit && (i < firstHalf || count == 0); ++i) {
            const Move& move = m_moves[i];
            if (m_isSettled[move.vertex] || m_isSettled[move.target]) continue;
            // What was found out about the neighbours is no longer true.
            for (uint32_t corner : m_cornersAt[move.vertex]) m_isSettled[GetNext(corner)] = true;
            m_targets[move.vertex] = move.target;
            m_quadrics[move.target].Add(m_quadrics[move.vertex]);
            ++count;
        }
    }

    void RemoveFlatTriangles() {
        uint32_t count = 0;
        for (uint32_t i = 0; i < m_corners.GetCount(); i += 3) {
            const uint32_t a = m_targets[m_corners[i]], b = m_targets[m_corners[i + 1]],
                           c = m_targets[m_corners[i + 2]];
            if (a == b || b == c || c == a) continue;
            for (uint32_t vertex : {a, b, c}) m_corners[count++] = vertex;
        }
        m_corners.RemoveAt(count, m_corners.GetCount() - count);
    }

    const VB* m_vertices = nullptr;
    bool m_hasNormals = false;
    /// The vertices of the triangles, and the other way round.
    Array<uint32_t> m_corners;
    GFXIndexGroups m_cornersAt;
    /// The planes of the triangles that a vertex had, or took over.
    Array<Quadric> m_quadrics;
    Array<uint8_t> m_isOnBorder;
    Array<Move> m_moves;
    /// Where each vertex goes, and which can't go any more in this pass.
    Array<uint32_t> m_targets;
    Array<uint8_t> m_isSettled;
};

}  // namespace

uint32_t GFXMeshSubset::GenerateLOD(float threshold, float ratio) {
    Array<uint32_t> corners;
    if (!m_ib && BuildIB()) OptimizeIB();
    if (!GetTriangles(corners)) return 0;
    const uint32_t oldCount = corners.GetCount() / 3;
    const auto goal = std::min(oldCount - 1, uint32_t(Math::Saturate(ratio) * float(oldCount)));
    Simplifier simplifier;
    if (!simplifier.Start(*m_vb, std::move(corners))) return 0;
    while (simplifier.GetCorners().GetCount() / 3 > goal && simplifier.RunPass(goal)) {
    }
    const uint32_t count = simplifier.GetCorners().GetCount() / 3;
    if (count == 0 || count == oldCount) return 0;

    const Ref<GFXIndexBuffer> ib = GFXIndexBuffer::Create(simplifier.GetCorners());
    // With wider indices, the subset would disappear far away.
    if (!ib || ib->GetIndexSize() != sizeof(uint16_t)) return 0;
    AddLOD(ib, threshold);
    Log::MessageF(Log::kGeneral, "%d faces removed ( %d%% left )", oldCount - count,
                  int(100.f * float(count) / float(oldCount)));
    return simplifier.CountEdges();
}

}  // namespace Corvane::EngineCore
