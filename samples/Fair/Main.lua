-- A click throws a ball, which all players see.

nPort = 0
nBalls = 0
bFilm = true

function Main.onInit ( )
    application.setCurrentUserScene ( "Fair" )
    hud.newTemplateInstance ( this.getUser ( ), "Interface", "Fair" )
    music.playAdditional ( application.getCurrentUserScene ( ), "Waltz", 0 )
    this.onFilm ( )
end

-- The first state of a model is the one in which it begins.
function Main.Alone_onEnter ( ) this.countPlayers ( ) end

-- Its end is not the end of the evening. It begins anew when it was stopped.
function Main.onFilm ( )
    local hScreen = this.get ( "Screen" )
    if shape.getMeshSubsetMaterialEffectMap0MoviePlaybackProgress ( hScreen, 0 ) == 1 then
        shape.stopMeshSubsetMaterialEffectMap0Movie ( hScreen, 0 )
    end
    if this.bFilm ( ) then shape.playMeshSubsetMaterialEffectMap0Movie ( hScreen, 0 ) end
    this.postEvent ( 0.1, "onFilm" )
end

function Main.onFilmButton ( )
    this.bFilm ( not this.bFilm ( ) )
    shape.pauseMeshSubsetMaterialEffectMap0Movie ( this.get ( "Screen" ), 0 )
end

function Main.get ( sTag ) return application.getCurrentUserSceneTaggedObject ( sTag ) end

-- Players on one device: the first one holds the session, and the others join it.
function Main.onMeet ( nPort )
    this.nPort ( nPort )
    network.createServer ( nPort )
    if not network.getCurrentServer ( ) then network.setCurrentServer ( "127.0.0.1:" .. nPort ) end
    this.sendStateChange ( "Meeting" )
end

function Main.Meeting_onLoop ( )
    local hServer = network.getCurrentServer ( )
    -- A host that was too busy to answer has sent the guest away.
    if not hServer then return this.onMeet ( this.nPort ( ) ) end
    if server.getStatus ( hServer ) ~= server.kStatusConnected then return end
    local hSession = server.getCurrentSession ( hServer )
    if not hSession then
        server.setCurrentSession ( hServer, server.getSessionNameAt ( hServer, 0 ) )
    elseif session.getStatus ( hSession ) == session.kStatusConnected then
        this.sendStateChange ( "Together" )
    end
end

-- They all hear each other.
function Main.Together_onEnter ( )
    microphone.enable ( true )
    microphone.startDiffusion ( )
    this.countPlayers ( )
end

-- When the holder has left, the others meet anew.
function Main.Together_onLoop ( )
    if not network.getCurrentServer ( ) then this.onMeet ( this.nPort ( ) ) end
end

function Main.onUserEnterSession ( nUser )
    microphone.addUserToDiffusionList ( nUser )
    this.countPlayers ( )
end
function Main.onUserLeaveSession ( nUser )
    microphone.removeUserFromDiffusionList ( nUser )
    this.countPlayers ( )
end

function Main.countPlayers ( )
    local hLabel = hud.getComponent ( this.getUser ( ), "Fair.Players" )
    hud.setLabelText ( hLabel, "Players: " .. application.getUserCount ( ) )
end

function Main.onMouseButtonDown ( nButton, nX, nY )
    if hud.getUnderCursorComponent ( this.getUser ( ) ) then return end
    for i = 0, application.getUserCount ( ) - 1 do
        user.sendEvent ( application.getUserAt ( i ), "Main", "onBall", nX )
    end
end

function Main.onBall ( nX )
    -- The oldest one goes.
    local hScene = application.getCurrentUserScene ( )
    local sTag = "Ball" .. math.mod ( this.nBalls ( ), 20 )
    this.nBalls ( this.nBalls ( ) + 1 )
    if this.get ( sTag ) then scene.destroyRuntimeObject ( hScene, this.get ( sTag ) ) end
    local hBall = scene.createRuntimeObject ( hScene, "Ball" )
    scene.setRuntimeObjectTag ( hScene, hBall, sTag )
    object.setTranslation ( hBall, 0, 6, 12, object.kGlobalSpace )
    dynamics.createSphereBody ( hBall, 0.4 )
    dynamics.enableDynamics ( hBall, true )
    dynamics.enableCollisions ( hBall, true )
    dynamics.enableGravity ( hBall, true )
    dynamics.setBounce ( hBall, 0.6 )
    dynamics.setAngularDamping ( hBall, 0.6 )
    dynamics.setLinearVelocity ( hBall, 5 * nX, 3, -5, object.kGlobalSpace )
end
