#pragma once

#include <cstring>
#include <string>

#include "EngineCore/LowLevel/Graphics/GFXPixelMap.h"
#include "EngineCore/LowLevel/Graphics/GFXRenderMap.h"
#include "EngineCore/LowLevel/Graphics/GFXTextureClip.h"
#include "EngineCore/LowLevel/Graphics/GFXTextureCube.h"
#include "tests/EngineCore/LowLevel/Graphics/GFXDevice/TestProgram.h"
#include "tests/Support/DeviceTest.h"
#include "tests/Support/ResourceFolder.h"

namespace Corvane::Testing {

/// Fixture of tests that load textures and look at them.
class TextureTest : public DeviceTest, protected ResourceFolder {
public:
    enum Channels { kColors, kAlpha };

protected:
    TextureTest() {
        using namespace EngineCore;
        SetCreator<GFXTexture>(Resource::kTexture);
        SetCreator<GFXTextureClip>(Resource::kTextureClip);
        SetCreator<GFXTextureCube>(Resource::kTextureCube);
        SetCreator<GFXRenderMap>(Resource::kRenderMap);
        SetCreator<GFXPixelMap>(Resource::kPixelMap);
    }

    /// Null when it can't be loaded.
    EngineCore::Ref<EngineCore::GFXTexture> LoadTexture(const char* name) {
        const auto texture = factory.Get<EngineCore::GFXTexture>(EngineCore::Resource::kTexture, name);
        while (factory.HasPendingResources()) factory.UpdatePendingResources();
        return texture;
    }

    /// Draws the whole texture on that many pixels and reads them back. Alpha is drawn as grey.
    Picture Draw(const EngineCore::GFXSurface* texture, int width, int height, Channels channels = kColors) {
        using namespace EngineCore;
        const TestProgram program(R"(
            attribute vec4 aPosition;
            attribute vec4 aTexCoord0;
            varying vec2 coordinates;
            void main() {
                gl_Position = vec4(aPosition.xy * 2.0 - 1.0, 0.0, 1.0);
                coordinates = aTexCoord0.xy;
            })",
                                  std::string(R"(
            uniform sampler2D uFPTexture0;
            varying vec2 coordinates;
            void main() { gl_FragColor = texture2D(uFPTexture0, coordinates))") +
                                      (channels == kAlpha ? ".aaaa; }" : "; }"));
        GFXDeviceContext& context = GetContext();
        context.linkedProgram = &program;
        context.stages[0].texture = texture->GetDeviceTexture();
        const Picture picture = DrawSquare(width, height);
        context.linkedProgram = nullptr;
        return picture;
    }

    /// Draws the square from (0, 0) to (1, 1) as the context is set up, and reads that many pixels.
    Picture DrawSquare(int width, int height) {
        using namespace EngineCore;
        GFXDeviceContext& context = GetContext();
        context.viewport = {0, 0, width, height};
        GFXVertexBuffer* quad = device->Get2DQuadBuffer();
        const auto setStream = [&](GFXDeviceContext::StreamType stream,
                                   GFXVertexBuffer::Component component) {
            context.streams[stream] = {nullptr, quad->GetDeviceBuffer(), quad->GetStride(),
                                       size_t(quad->GetOffset(component))};
        };
        setStream(GFXDeviceContext::kPositionStream, GFXVertexBuffer::kPosition);
        setStream(GFXDeviceContext::kTexCoord0Stream, GFXVertexBuffer::kTexCoord0);
        quad->SetDrawRange(0, 4);
        device->SetVertexSource(quad);
        device->SetPrimitiveType(GFXDevice::kTriangleFan);
        device->DrawPrimitives();
        return ReadPixels(0, 0, width, height);
    }
};

}  // namespace Corvane::Testing
