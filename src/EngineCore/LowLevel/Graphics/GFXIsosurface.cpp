#include "EngineCore/LowLevel/Graphics/GFXIsosurface.h"

#include <array>
#include <bit>
#include <cmath>
#include <cstring>

#include "EngineCore/LowLevel/Core/Floats.h"
#include "EngineCore/LowLevel/Graphics/GFXParticleSystemInstance.h"

namespace Corvane::EngineCore {

namespace {

/// A particle's field is (1 - d² / reach²)³. The surface, where all fields together have this strength, lies
/// around a single particle at half its reach.
constexpr float kLevel = 0.75f * 0.75f * 0.75f;

constexpr uint16_t kNoVertex = 0xFFFF;

/// The triangles in a cell of the grid, for each set of corners that are inside of the surface: bit 0 of a
/// corner's number is its x, bit 1 its y, bit 2 its z. The triangles' own corners lie on the cell's edges;
/// each edge goes out from a corner along an axis.
struct CellTriangles {
    /// Corner * 3 + axis.
    using Edge = uint8_t;
    static constexpr Edge kNoEdge = 0xFF;

    struct Cell {
        uint8_t edgeCount = 0;
        Edge edges[15] = {};
    };
    std::array<Cell, 256> cells;

    static constexpr Edge GetEdge(int a, int b) {
        const int axis = (a ^ b) == 1 ? 0 : (a ^ b) == 2 ? 1 : 2;
        return Edge((a & b) * 3 + axis);
    }

    constexpr CellTriangles() {
        // Counterclockwise for who looks from outside.
        constexpr int kFaces[6][4] = {{0, 4, 6, 2}, {1, 3, 7, 5}, {0, 1, 5, 4},
                                      {2, 6, 7, 3}, {0, 2, 3, 1}, {4, 5, 7, 6}};
        for (int inside = 0; inside < 256; ++inside) {
            const auto isInside = [inside](int corner) { return (inside >> corner & 1) != 0; };
            // On each face, lines go around the corners that are inside. The cell behind the face has the
            // same lines, so that the surface has no gaps.
            Edge next[24] = {};
            for (Edge& edge : next) edge = kNoEdge;
            for (const auto& face : kFaces) {
                for (int i = 0; i < 4; ++i) {
                    const int before = face[(i + 3) % 4];
                    if (isInside(before) || !isInside(face[i])) continue;
                    int last = i;
                    while (isInside(face[(last + 1) % 4])) last = (last + 1) % 4;
                    next[GetEdge(before, face[i])] = GetEdge(face[last], face[(last + 1) % 4]);
                }
            }
            // The lines of all faces make rings, which are filled with triangles.
            Cell& cell = cells[inside];
            for (Edge first = 0; first < 24; ++first) {
                Edge previous = kNoEdge;
                for (Edge edge = first; next[edge] != kNoEdge;) {
                    if (edge != first && previous != first) {
                        for (Edge corner : {first, previous, edge}) cell.edges[cell.edgeCount++] = corner;
                    }
                    previous = edge;
                    edge = next[edge];
                    next[previous] = kNoEdge;
                }
            }
        }
    }
};
constexpr CellTriangles kTriangles;

}  // namespace

void GFXIsosurface::Clear() {
    m_vertices.RemoveAll(false);
    m_corners.RemoveAll(false);
    m_isInMesh = false;
}

void GFXIsosurface::Update(const Array<GFXParticle, Memory::kMeshes>& particles) {
    Clear();
    FindBalls(particles);
    if (m_balls.IsEmpty()) return;
    std::memset(m_field, 0, sizeof m_field);
    // Small drops cost little, however many there are. But no frame can wait for thousands that reach
    // everywhere.
    constexpr uint32_t kMostPoints = 1 << 26;
    uint32_t pointCount = 0;
    for (const Ball& ball : m_balls) {
        pointCount += AddField(ball);
        if (pointCount > kMostPoints) break;
    }
    FindInside();

    m_bounds = Box::Nothing();
    EdgeVertices planes[2];
    std::memset(planes, 0xFF, sizeof planes);
    for (int x = 0; x < kPoints - 1; ++x) {
        EdgeVertices* const vertices[2] = {&planes[x % 2], &planes[(x + 1) % 2]};
        std::memset(vertices[1], 0xFF, sizeof *vertices[1]);
        if (!AddTriangles(x, vertices)) break;
    }
}

void GFXIsosurface::FindBalls(const Array<GFXParticle, Memory::kMeshes>& particles) {
    m_balls.RemoveAll(false);
    Box bounds = Box::Nothing();
    Vector3 color;
    float alpha = 0, weights = 0;
    for (const GFXParticle& particle : particles) {
        // A ball of size 0.9 has a radius of 1.
        const float weight = particle.size * float(particle.color.GetAlpha()) / 255;
        const float reach = 2 * std::sqrt(weight / 0.9f);
        const Vector3& center = particle.position;
        const bool canBeSeen = reach > 1e-3f && reach < 1e9f;
        if (!canBeSeen || !std::isfinite(center.x + center.y + center.z)) continue;
        if (m_balls.Add({center, reach}) == m_balls.kNone) break;
        bounds.Extend(Box::Around(center, reach));
        color +=
            Vector3(particle.color.GetRed(), particle.color.GetGreen(), particle.color.GetBlue()) * weight;
        alpha += particle.color.GetAlpha() * weight;
        weights += weight;
    }
    if (m_balls.IsEmpty()) return;
    // What is smaller than the cells of the grid would blink, as their corners come and go inside of it.
    constexpr float kSmallestShare = 0.05f;
    const Vector3 size = bounds.max - bounds.min;
    const float smallest = std::max({size.x, size.y, size.z}) * kSmallestShare;
    for (Ball& ball : m_balls) {
        if (ball.reach >= smallest) continue;
        ball.reach = smallest;
        bounds.Extend(Box::Around(ball.center, smallest));
    }
    m_origin = bounds.min;
    m_step = (bounds.max - bounds.min) / (kPoints - 1);
    // So far from the origin, numbers don't tell the points of a grid apart.
    const auto isUsable = [](float step) { return step > 0 && std::isfinite(step); };
    if (!isUsable(m_step.x) || !isUsable(m_step.y) || !isUsable(m_step.z)) return m_balls.RemoveAll(false);
    color *= 1 / (255 * weights);
    m_color = GFXColor(color.x, color.y, color.z, alpha / (255 * weights));
}

uint32_t GFXIsosurface::AddField(const Ball& ball) {
    // Squared distances from the planes of the grid, in shares of the squared reach.
    float squares[3][kPoints];
    int first[3], last[3];
    for (int axis = 0; axis < 3; ++axis) {
        const float place = (ball.center[axis] - m_origin[axis]) / m_step[axis];
        const float reach = ball.reach / m_step[axis];
        first[axis] = int(std::clamp(std::ceil(place - reach), 0.f, kPoints - 1.f));
        last[axis] = int(std::clamp(std::floor(place + reach), 0.f, kPoints - 1.f));
        // Whole blocks of four are quicker. Beyond the reach, they add nothing.
        if (axis == 2) first[axis] &= ~3, last[axis] |= 3;
        for (int i = first[axis]; i <= last[axis]; ++i) {
            const float distance = (float(i) - place) / reach;
            squares[axis][i] = distance * distance;
        }
    }
    for (int x = first[0]; x <= last[0]; ++x) {
        for (int y = first[1]; y <= last[1]; ++y) {
            const float rest = 1 - squares[0][x] - squares[1][y];
            if (rest <= 0) continue;
            for (int z = first[2]; z < last[2]; z += 4) {
                Floats share = rest - LoadFloats(squares[2] + z);
                share = share > 0 ? share : Floats{};
                const Floats sum = LoadFloats(m_field[x][y] + z) + share * share * share;
                std::memcpy(m_field[x][y] + z, &sum, sizeof sum);
            }
        }
    }
    return uint32_t((last[0] - first[0] + 1) * (last[1] - first[1] + 1) * (last[2] - first[2] + 1));
}

void GFXIsosurface::FindInside() {
    for (int x = 0; x < kPoints; ++x) {
        for (int y = 0; y < kPoints; ++y) {
            uint32_t inside = 0;
            for (int z = 0; z < kPoints; ++z) inside |= uint32_t(m_field[x][y][z] >= kLevel) << z;
            m_inside[x][y] = inside;
        }
    }
}

bool GFXIsosurface::AddTriangles(int x, EdgeVertices* const (&vertices)[2]) {
    for (int y = 0; y < kPoints - 1; ++y) {
        const uint32_t rows[] = {m_inside[x][y], m_inside[x + 1][y], m_inside[x][y + 1],
                                 m_inside[x + 1][y + 1]};
        const uint32_t any = rows[0] | rows[1] | rows[2] | rows[3];
        const uint32_t all = rows[0] & rows[1] & rows[2] & rows[3];
        // A bit for each cell that has corners on both sides.
        uint32_t cut = (any | any >> 1) & ~(all & all >> 1) & 0x7FFFFFFF;
        for (; cut != 0; cut &= cut - 1) {
            const int z = std::countr_zero(cut);
            uint32_t inside = 0;
            for (int corner = 0; corner < 8; ++corner)
                inside |= (rows[corner & 3] >> (z + (corner >> 2)) & 1) << corner;
            const CellTriangles::Cell& cell = kTriangles.cells[inside];
            for (int i = 0; i < cell.edgeCount; ++i) {
                const int corner = cell.edges[i] / 3, axis = cell.edges[i] % 3;
                const Point point = {x + (corner & 1), y + (corner >> 1 & 1), z + (corner >> 2)};
                uint16_t& vertex = (*vertices[corner & 1])[point.y][point.z][axis];
                if (vertex == kNoVertex) vertex = AddVertex(point, axis);
                if (vertex == kNoVertex || m_corners.Add(vertex) == m_corners.kNone) {
                    // No triangle stays without its last corners.
                    m_corners.RemoveAt(m_corners.GetCount() - i % 3, i % 3);
                    return false;
                }
            }
        }
    }
    return true;
}

uint16_t GFXIsosurface::AddVertex(const Point& point, int axis) {
    const Point next = {point.x + (axis == 0), point.y + (axis == 1), point.z + (axis == 2)};
    const float strength = m_field[point.x][point.y][point.z], nextStrength = m_field[next.x][next.y][next.z];
    const float share = (kLevel - strength) / (nextStrength - strength);
    Vector3 place = Vector3(float(point.x), float(point.y), float(point.z));
    place[axis] += share;
    const Vector3 position = m_origin + place * m_step;
    const Vector3 normal = Vector3::Interpolate(GetNormal(point), GetNormal(next), share).Normalize();
    m_bounds.Extend(position);
    if (m_vertices.GetCount() == kNoVertex) return kNoVertex;
    return uint16_t(m_vertices.Add({position, normal}));
}

/// Towards where the field gets weaker, in no particular length.
Vector3 GFXIsosurface::GetNormal(const Point& point) const {
    const auto& [x, y, z] = point;
    const auto before = [](int i) { return std::max(i - 1, 0); };
    const auto after = [](int i) { return std::min(i + 1, kPoints - 1); };
    const Vector3 difference = {m_field[before(x)][y][z] - m_field[after(x)][y][z],
                                m_field[x][before(y)][z] - m_field[x][after(y)][z],
                                m_field[x][y][before(z)] - m_field[x][y][after(z)]};
    const float longest = std::max({m_step.x, m_step.y, m_step.z});
    return difference * Vector3(longest / m_step.x, longest / m_step.y, longest / m_step.z);
}

GFXMeshInstance* GFXIsosurface::GetMeshInstance() {
    if (IsEmpty() || (!m_instance && !CreateMesh())) return nullptr;
    if (!m_isInMesh) m_isInMesh = UpdateMesh();
    return m_isInMesh ? m_instance.get() : nullptr;
}

bool GFXIsosurface::CreateMesh() {
    const Ref<GFXMesh> mesh = GFXMesh::Create();
    if (!mesh) return false;
    const Ref<GFXMaterial> material = GFXMaterial::Create();
    if (!material) return false;
    for (GFXMaterial::Option option :
         {GFXMaterial::kDynLightingReceiver, GFXMaterial::kDynLightingShadowReceiver,
          GFXMaterial::kUsePerPixelDynLighting, GFXMaterial::kUseFog})
        material->SetOption(option, true);
    material->specular = GFXColor(0xFFFFFFFF);

    constexpr uint32_t kFirstCount = 1024;
    GFXMeshSubset* subset = mesh->CreateSubset();
    const auto vertices = GFXVertexBuffer::Create(GFXVertexBuffer::kPNT, GFXBuffer::kDynamic, kFirstCount);
    const auto indices = GFXIndexBuffer::Create(sizeof(uint16_t), GFXBuffer::kDynamic, 6 * kFirstCount);
    std::unique_ptr<GFXMeshInstance> instance(new GFXMeshInstance);
    if (!subset || !vertices || !indices || !instance) return false;
    subset->SetVB(vertices);
    subset->SetIB(indices);
    instance->SetMesh(mesh);
    instance->SetMaterial(0, material);
    m_instance = std::move(instance);
    return true;
}

bool GFXIsosurface::UpdateMesh() {
    const auto write = [](GFXBuffer* buffer, const auto& elements) {
        const uint32_t count = elements.GetCount();
        if (count > buffer->GetCount() && !buffer->Resize(count + count / 2)) return false;
        if (!buffer->Lock(GFXBuffer::kWrite, 0, 0, GFXBuffer::kDiscard)) return false;
        std::memcpy(buffer->GetLocked(), elements.GetData(), count * sizeof elements[0]);
        buffer->Unlock(count);
        return true;
    };
    static_assert(sizeof(Vertex) == 32);
    const GFXMeshSubset& subset = *m_instance->GetMesh()->GetSubset(0);
    if (!write(subset.GetVB(), m_vertices) || !write(subset.GetIB(), m_corners)) return false;
    subset.GetVB()->SetDrawRange(0, m_vertices.GetCount());
    subset.GetIB()->SetDrawCount(m_corners.GetCount());

    GFXMaterial& material = *m_instance->GetMaterial(0);
    material.diffuse = m_color;
    material.ambient = m_color * 0.5f;
    material.opacity = m_color.GetAlpha();
    return true;
}

}  // namespace Corvane::EngineCore
