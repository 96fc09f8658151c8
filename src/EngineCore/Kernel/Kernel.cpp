#include "EngineCore/Kernel/Kernel.h"

#include "EngineCore/External/LUA/LUAMemoryWrapper.h"
#include "EngineCore/HighLevel/AI/AIInstance.h"
#include "EngineCore/HighLevel/Animation/AnimBank.h"
#include "EngineCore/HighLevel/Dynamics/SceneDynamicsManager.h"
#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/HighLevel/HUD/HUDCursor.h"
#include "EngineCore/HighLevel/HUD/HUDTemplate.h"
#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"
#include "EngineCore/HighLevel/Navigation/SceneNavigationManager.h"
#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/HighLevel/Rendering/Renderer.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Scene/SceneFactory.h"
#include "EngineCore/HighLevel/Scene/SceneLightmapManager.h"
#include "EngineCore/HighLevel/Scene/SceneOcean.h"
#include "EngineCore/HighLevel/ScriptAPI/AINativeAPI.h"
#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"
#include "EngineCore/HighLevel/Sound/SceneSoundManager.h"
#include "EngineCore/HighLevel/Sound/SoundBank.h"
#include "EngineCore/HighLevel/Terrain/Terrain.h"
#include "EngineCore/HighLevel/Terrain/TerrainHeightMap.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "EngineCore/LowLevel/Graphics/GFXFont.h"
#include "EngineCore/LowLevel/Graphics/GFXMaterial.h"
#include "EngineCore/LowLevel/Graphics/GFXMesh.h"
#include "EngineCore/LowLevel/Graphics/GFXParticleSystem.h"
#include "EngineCore/LowLevel/Graphics/GFXParticleSystemUpdater.h"
#include "EngineCore/LowLevel/Graphics/GFXPixelMap.h"
#include "EngineCore/LowLevel/Graphics/GFXPolygonTrail.h"
#include "EngineCore/LowLevel/Graphics/GFXRenderMap.h"
#include "EngineCore/LowLevel/Graphics/GFXSkeleton.h"
#include "EngineCore/LowLevel/Graphics/GFXTextureClip.h"
#include "EngineCore/LowLevel/Graphics/GFXTextureCube.h"
#include "EngineCore/LowLevel/Movie/MOVMovie.h"

namespace Corvane::EngineCore {

namespace {

void RegisterResourceKinds(ResourceFactory& factory) {
    factory.SetCreator<Script>(Resource::kScript);
    factory.SetCreator<AIModel>(Resource::kAIModel);
    factory.SetCreator<AnimClip>(Resource::kAnimClip);
    factory.SetCreator<AnimBank>(Resource::kAnimBank);
    factory.SetCreator<GFXSkeleton>(Resource::kSkeleton);
    factory.SetCreator<GFXTexture>(Resource::kTexture);
    factory.SetCreator<GFXMesh>(Resource::kMesh);
    factory.SetCreator<GFXMaterial>(Resource::kMaterial);
    factory.SetCreator<GFXFont>(Resource::kFont);
    factory.SetCreator<GFXTextureClip>(Resource::kTextureClip);
    factory.SetCreator<GFXTextureCube>(Resource::kTextureCube);
    factory.SetCreator<GFXRenderMap>(Resource::kRenderMap);
    factory.SetCreator<GFXPixelMap>(Resource::kPixelMap);
    factory.SetCreator<GFXParticleSystem>(Resource::kParticleSystem);
    factory.SetCreator<GFXPolygonTrail>(Resource::kPolygonTrail);
    factory.SetCreator<SNDSound>(Resource::kSound);
    factory.SetCreator<SNDMusic>(Resource::kMusic);
    factory.SetCreator<MOVMovie>(Resource::kMovie);
    factory.SetCreator<SoundBank>(Resource::kSoundBank);
    factory.SetCreator<HUDTemplate>(Resource::kHUDTemplate);
    factory.SetCreator<HUDCursor>(Resource::kCursor);
    factory.SetCreator<TerrainHeightMap>(Resource::kHeightMap);
}

}  // namespace

Kernel::RendererCreator Kernel::s_rendererCreator = Renderer::Create;

Kernel::Kernel() {
    s_instance = this;
}

Kernel::~Kernel() {
    s_instance = nullptr;
}

Kernel* Kernel::GetInstance() {
    static Kernel kernel;
    return &kernel;
}

bool Kernel::Init(Mode mode) {
    if (m_initialized) return false;
    EngineEnvironment::Edit().mode = mode;
    LUAMemoryWrapper_Init();
    Math::Init();

    m_objectFactory.reset(new ObjectFactory);
    m_objectModelFactory.reset(new ObjectModelFactory);
    m_resourceFactory.reset(new ResourceFactory);
    RegisterResourceKinds(*m_resourceFactory);
    m_sceneFactory.reset(new SceneFactory);
    Scene::SetPartCreator(ScenePart::kNavigation, SceneNavigationManager::Create);
    Scene::SetPartCreator(ScenePart::kDynamics, SceneDynamicsManager::Create);
    Scene::SetPartCreator(ScenePart::kLightmaps, SceneLightmapManager::Create);
    Scene::SetPartCreator(ScenePart::kSectors, SceneSectorManager::Create);
    Scene::SetPartCreator(ScenePart::kSound, SceneSoundManager::Create);
    Scene::SetPartCreator(ScenePart::kOcean, SceneOcean::Create);
    Scene::SetPartCreator(ScenePart::kTerrain, Terrain::Create);
    m_gameFactory.reset(new GameFactory);

    m_gfxDevice.reset(new GFXDevice);
    m_particleUpdater.reset(new GFXParticleSystemUpdater);
    for (int i = 0; i < kDeviceCount; ++i) {
        if (s_deviceCreators[i]) m_devices[i].reset(s_deviceCreators[i]());
    }

    m_scriptAPI.reset(new AIScriptAPI);
    m_nativeAPI.reset(new AINativeAPI);
    m_fileManager.reset(new FileManager);
    m_locationManager.reset(new LocationManager);
    m_networkInfos.reset(new NetworkInfos);

    m_resourceFactory->SetCacheWriter(
        [](const String& name, const Buffer& file) { return GetInstance()->CreateCacheFile(name, file); });
    return m_initialized = true;
}

void Kernel::Shutdown() {
    if (!m_initialized) return;
    m_willShutdown = true;
    WaitForPendingResources();
    AIInstance::EmptyRunningInstanceStack();
    m_lastAIErrorScript = nullptr;
    m_renderer.reset();

    ForEachDevice([](KernelDevice& device) { device.Shutdown(); });
    m_gfxDevice->Shutdown();
    m_fileManager.reset();

    m_gameFactory.reset();
    m_sceneFactory->DumpContent();
    m_sceneFactory.reset();
    m_objectModelFactory.reset();
    m_objectFactory.reset();
    m_resourceFactory.reset();
    for (std::unique_ptr<KernelDevice>& device : m_devices) device.reset();
    m_particleUpdater.reset();
    m_gfxDevice.reset();

    m_networkInfos.reset();
    m_locationManager.reset();
    m_nativeAPI.reset();
    m_scriptAPI.reset();
    m_host = {};
    LUAMemoryWrapper_Shutdown();

    EngineEnvironment::Edit() = {};
    m_initialized = m_willShutdown = m_hasWarnedOfRenderer = false;
}

void Kernel::WaitForPendingResources() {
    // A resource that doesn't finish within ten seconds never will.
    for (int steps = 0; m_resourceFactory->HasPendingResources() && steps < 10'000; ++steps) {
        m_resourceFactory->UpdatePendingResources();
        if (m_resourceFactory->HasPendingResources()) Thread::Sleep(1);
    }
}

bool Kernel::HandleGraphicContextLoss() {
    Log::Message(Log::kDebug, "Handling graphic context loss...");
    m_gfxDevice->HandleGraphicContextLoss();
    // Textures that are decoded again must be there when the next frame is drawn.
    WaitForPendingResources();
    return true;
}

}  // namespace Corvane::EngineCore
