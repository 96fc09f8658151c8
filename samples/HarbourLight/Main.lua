-- The rules of the game. The gull brings one floor after the other, a tap drops it, and what does not lie on the
-- tower breaks off. The first one that misses ends the building: the lamp goes on, and the boats come home.

-- The top of the tower.
nFloors = 0
nTopX = 0
nTopY = 0
nTopZ = 0
nTopRadius = 0
-- Perfect landings one after the other.
nRow = 0
-- Of the floor that falls.
nSpeed = 0
nBest = 0
bSilent = false

-- The sounds, by their numbers in the bank. There are eight chimes, each higher than the one before.
kLand = 0
kChime = 1
kCrumble = 9
kLamp = 12
kTap = 14
kWider = 16
kMiss = 17
kSea = 18

-- The title: the island waits.

function Main.Title_onEnter ( )
    this.clear ( )
    this.show ( "Title", this.getBestText ( ) )
    this.tell ( "Camera", "", "onOrbit", 3 )
    this.tell ( "Gull", 0, "onWait", 0, this.nTopY ( ), 0 )
    this.tell ( "Gull", 1, "onCircle", 5 )
    this.playMusic ( "Night" )
end

-- Building: the gull flies to and fro with the next floor, along one axis and then the other.

function Main.Building_onEnter ( )
    local nFloor = this.nFloors ( ) + 1
    local sModel = "FloorRed"
    if math.mod ( nFloor, 2 ) == 0 then sModel = "FloorWhite" end
    local hLoad = this.create ( sModel, "Load" )
    local nRadius = this.nTopRadius ( )
    object.setScale ( hLoad, nRadius, 1, nRadius )
    -- Only one that misses needs it. It is narrow, as a body that begins inside the cottage would be thrown up.
    dynamics.createBoxBody ( hLoad, 0.8 * nRadius, 0.6, 0.8 * nRadius )
    dynamics.setOffset ( hLoad, 0, 0.3, 0 )
    dynamics.enableDynamics ( hLoad, false )
    -- Out of reach until the gull has it.
    object.setTranslation ( hLoad, 20, this.nTopY ( ), 20, object.kGlobalSpace )
    -- Half a passage takes this long.
    local nTime = math.max ( 2.6 - 0.02 * nFloor, 1.4 )
    local nGull = math.mod ( nFloor, 2 )
    this.tell ( "Gull", nGull, "onCarry", nGull == 1, this.nTopX ( ), this.nTopY ( ), this.nTopZ ( ), nTime )
    this.tell ( "Camera", "", "onFollow", this.nTopY ( ) )
end

function Main.drop ( )
    local x, y, z = object.getTranslation ( this.get ( "Load" ), object.kGlobalSpace )
    -- So far from the tower, the gull is still coming.
    if math.abs ( x - this.nTopX ( ) ) + math.abs ( z - this.nTopZ ( ) ) > 3.5 then return end
    this.tell ( "Gull", math.mod ( this.nFloors ( ) + 1, 2 ), "onLeave" )
    this.nSpeed ( 0 )
    this.sendStateChange ( "Falling" )
end

-- Falling: until the floor lands on the tower, or beside it.

function Main.Falling_onLoop ( )
    local hLoad = this.get ( "Load" )
    local nTime = application.getLastFrameTime ( )
    this.nSpeed ( this.nSpeed ( ) + 22 * nTime )
    object.translate ( hLoad, 0, -this.nSpeed ( ) * nTime, 0, object.kGlobalSpace )
    local x, y, z = object.getTranslation ( hLoad, object.kGlobalSpace )
    if y <= this.nTopY ( ) then this.land ( hLoad, x, z ) end
end

function Main.land ( hLoad, x, z )
    local nDX, nDZ = x - this.nTopX ( ), z - this.nTopZ ( )
    local nOffset = math.sqrt ( nDX * nDX + nDZ * nDZ )
    if nOffset > 0.9 * this.nTopRadius ( ) then
        this.miss ( hLoad, nDX / nOffset, nDZ / nOffset )
        return
    end

    if nOffset < 0.2 then
        this.landPerfectly ( )
    else
        this.nRow ( 0 )
        this.breakOff ( x, z, nDX / nOffset, nDZ / nOffset, nOffset )
        -- What lies on both floors is hardly more than the largest circle in it.
        this.nTopRadius ( this.nTopRadius ( ) - nOffset / 2 )
        this.nTopX ( this.nTopX ( ) + nDX / 2 )
        this.nTopZ ( this.nTopZ ( ) + nDZ / 2 )
        this.play ( this.kLand ( ) )
        this.burst ( "Dust" )
    end

    object.setTranslation ( hLoad, this.nTopX ( ), this.nTopY ( ), this.nTopZ ( ), object.kGlobalSpace )
    object.setScale ( hLoad, this.nTopRadius ( ), 1, this.nTopRadius ( ) )
    this.nFloors ( this.nFloors ( ) + 1 )
    this.nTopY ( this.nTopY ( ) + 0.6 )
    this.rename ( hLoad, "Floor" .. this.nFloors ( ) )
    this.show ( "Score", "" .. this.nFloors ( ) )
    this.tell ( "Sunset", "", "onDusk", math.min ( this.nFloors ( ) / 40, 0.7 ) )
    this.sendStateChange ( "Building" )
end

function Main.landPerfectly ( )
    local nRow = this.nRow ( ) + 1
    this.nRow ( nRow )
    this.play ( this.kChime ( ) + math.min ( nRow, 8 ) - 1 )
    this.burst ( "Sparks" )
    object.setTranslation ( this.create ( "Ring", "" ), this.nTopX ( ), this.nTopY ( ), this.nTopZ ( ), object.kGlobalSpace )
    if nRow < 3 or this.nTopRadius ( ) >= 1.6 then
        if nRow > 1 then this.show ( "Praise", "Perfect x" .. nRow ) else this.show ( "Praise", "Perfect" ) end
    else
        this.nTopRadius ( math.min ( this.nTopRadius ( ) + 0.12, 1.6 ) )
        this.show ( "Praise", "Wider!" )
        this.play ( this.kWider ( ) )
    end
end

-- Particles fly around the top of the tower.
function Main.burst ( sModel )
    local hBurst = this.create ( sModel, "" )
    object.setTranslation ( hBurst, this.nTopX ( ), this.nTopY ( ), this.nTopZ ( ), object.kGlobalSpace )
    object.setScale ( hBurst, this.nTopRadius ( ), 1, this.nTopRadius ( ) )
end

-- Stones fall where the floor hung over.
function Main.breakOff ( x, z, nDirectionX, nDirectionZ, nOffset )
    local nSize = 0.25 + 0.3 * nOffset
    local nRadius = this.nTopRadius ( ) + nSize / 2
    this.play ( this.kCrumble ( ) )
    for i = -3, 3 do
        local hCrumb = this.create ( "Crumb", "" )
        local nAngle = i * 20
        local nCos, nSin = math.cos ( nAngle ), math.sin ( nAngle )
        local nOutX, nOutZ = nDirectionX * nCos - nDirectionZ * nSin, nDirectionX * nSin + nDirectionZ * nCos
        object.setTranslation ( hCrumb, x + nOutX * nRadius, this.nTopY ( ) + 0.3, z + nOutZ * nRadius, object.kGlobalSpace )
        object.sendEvent ( hCrumb, "Crumb", "onFall", nOutX, nOutZ, nSize )
    end
end

function Main.miss ( hLoad, nDirectionX, nDirectionZ )
    this.play ( this.kMiss ( ) )
    this.rename ( hLoad, "" )
    -- What has sunk into the ground would be thrown out of it.
    local x, y, z = object.getTranslation ( hLoad, object.kGlobalSpace )
    object.setTranslation ( hLoad, x, this.nTopY ( ), z, object.kGlobalSpace )
    object.sendEvent ( hLoad, "Crumb", "onFall", nDirectionX, nDirectionZ, this.nTopRadius ( ) )
    this.sendStateChange ( "Crowning" )
end

-- Crowning: the gull brings the lamp. Shining: the boats see it.

function Main.Crowning_onEnter ( )
    local hLamp = this.create ( "Lamp", "Lamp" )
    object.setUniformScale ( hLamp, math.max ( this.nTopRadius ( ), 0.5 ) )
    local nGull = math.mod ( this.nFloors ( ), 2 )
    this.tell ( "Gull", nGull, "onCrown", this.nTopX ( ), this.nTopY ( ), this.nTopZ ( ) )
    this.tell ( "Gull", 1 - nGull, "onCircle", this.nTopY ( ) + 1 )
    this.tell ( "Camera", "", "onOrbit", this.nTopY ( ) )
    this.tell ( "Sunset", "", "onDusk", 1 )
    this.playMusic ( "Night" )
    this.postStateChange ( 2.5, "Shining" )
end

function Main.Shining_onEnter ( )
    this.play ( this.kLamp ( ) )
    local nSize = math.max ( this.nTopRadius ( ), 0.5 )
    local hBeam, hHalo, hLight = this.create ( "Beam", "Beam" ), this.create ( "Glow", "Halo" ), this.get ( "LampLight" )
    object.setUniformScale ( hBeam, nSize )
    object.setUniformScale ( hHalo, 9 * nSize )
    light.setActive ( hLight, true )
    for i, hObject in { hBeam, hHalo, hLight } do
        object.setTranslation ( hObject, this.nTopX ( ), this.nTopY ( ) + 0.65 * nSize, this.nTopZ ( ), object.kGlobalSpace )
    end
    -- The higher the lamp, the farther it is seen.
    local nBoats = math.min ( math.floor ( this.nFloors ( ) / 3 ), 8 )
    for i = 1, nBoats do object.postEvent ( this.get ( "Boat" .. i ), 0.7 * i, "Boat", "onLampSeen", i ) end
    local sBoats = nBoats .. " boats came home"
    if nBoats == 0 then sBoats = "The boats stay at sea" end
    if nBoats == 1 then sBoats = "One boat came home" end
    if nBoats == 8 then sBoats = "Every boat came home" end

    local sBest = this.getBestText ( )
    if this.nFloors ( ) > this.nBest ( ) then
        sBest = "Your best yet"
        this.tell ( "Gull", math.mod ( this.nFloors ( ), 2 ), "onCheer" )
        this.nBest ( this.nFloors ( ) )
        application.setCurrentUserEnvironmentVariable ( "HarbourLight.Best", this.nBest ( ) )
        application.saveCurrentUserEnvironment ( )
    end
    this.show ( "Ending", this.countFloors ( this.nFloors ( ) ), sBoats, sBest )
end

-- Input: the mouse, a finger, every key and every button of a gamepad do the same.

function Main.onMouseButtonDown ( )
    -- The only component that the mouse finds is the button for the sound.
    if not hud.getUnderCursorComponent ( this.getUser ( ) ) then this.tap ( ) end
end
function Main.onKeyboardKeyDown ( ) this.tap ( ) end
function Main.onJoypadButtonDown ( ) this.tap ( ) end

function Main.tap ( )
    local sState = application.getCurrentUserAIState ( "Main" )
    if sState == "Building" then
        this.drop ( )
    elseif sState == "Title" or sState == "Shining" then
        this.clear ( )
        this.tell ( "Gull", 0, "onLeave" )
        this.show ( "Play" )
        this.play ( this.kTap ( ) )
        this.playMusic ( "Harbour" )
        this.sendStateChange ( "Building" )
    end
end

function Main.onToggleSound ( )
    this.bSilent ( not this.bSilent ( ) )
    application.setCurrentUserEnvironmentVariable ( "HarbourLight.Silent", this.bSilent ( ) )
    application.saveCurrentUserEnvironment ( )
    this.applySound ( )
end

function Main.applySound ( )
    if this.bSilent ( ) then
        application.setOption ( application.kOptionAudioMasterVolume, 0 )
        this.show ( "SoundOff" )
    else
        application.setOption ( application.kOptionAudioMasterVolume, 255 )
        this.show ( "SoundOn" )
    end
end

function Main.onInit ( )
    -- Several taps in one frame: the first one changes the state before the next one comes.
    application.setOption ( application.kOptionPrioritizeEventBounces, 1 )
    application.loadCurrentUserEnvironment ( "Progress" )
    application.setCurrentUserEnvironmentName ( "Progress" )
    application.setCurrentUserScene ( "Harbour" )
    hud.newTemplateInstance ( this.getUser ( ), "Interface", "Game" )
    hud.setDefaultTextShadowColor ( this.getUser ( ), 30, 10, 30, 110 )
    hud.setSoundBank ( this.getUser ( ), "Game" )
    hud.playSound ( this.getUser ( ), this.kSea ( ), 255, true )
    this.nBest ( application.getCurrentUserEnvironmentVariable ( "HarbourLight.Best" ) or 0 )
    this.bSilent ( application.getCurrentUserEnvironmentVariable ( "HarbourLight.Silent" ) or false )
    this.applySound ( )
end

-- The island as it was before the first floor.
function Main.clear ( )
    for i = 1, this.nFloors ( ) do this.destroy ( "Floor" .. i ) end
    this.destroy ( "Lamp" )
    this.destroy ( "Beam" )
    this.destroy ( "Halo" )
    light.setActive ( this.get ( "LampLight" ), false )
    this.destroy ( "Load" )
    this.nFloors ( 0 )
    this.nRow ( 0 )
    this.nTopX ( 0 )
    this.nTopY ( 1.04 )
    this.nTopZ ( 0 )
    this.nTopRadius ( 1.6 )
    this.tell ( "Sunset", "", "onDusk", 0 )
    for i = 1, 8 do this.tell ( "Boat", i, "onSail" ) end
end

function Main.countFloors ( nFloors )
    if nFloors == 1 then return "One floor" end
    return nFloors .. " floors"
end

function Main.getBestText ( )
    if this.nBest ( ) == 0 then return "" end
    return "Best: " .. this.countFloors ( this.nBest ( ) )
end

-- Objects are known by their tags: what a script holds in its hands is gone with the frame.

function Main.get ( sTag ) return application.getCurrentUserSceneTaggedObject ( sTag ) end

function Main.create ( sModel, sTag )
    local hObject = scene.createRuntimeObject ( application.getCurrentUserScene ( ), sModel )
    if sTag ~= "" then this.rename ( hObject, sTag ) end
    return hObject
end

function Main.rename ( hObject, sTag )
    scene.setRuntimeObjectTag ( application.getCurrentUserScene ( ), hObject, sTag )
end

function Main.destroy ( sTag )
    local hObject = this.get ( sTag )
    if hObject then scene.destroyRuntimeObject ( application.getCurrentUserScene ( ), hObject ) end
end

-- Objects that there are several of have a number behind their tag.
function Main.tell ( sModel, nNumber, sEvent, ... )
    object.sendEvent ( this.get ( sModel .. nNumber ), sModel, sEvent, unpack ( arg ) )
end

function Main.show ( sAction, ... ) hud.callAction ( this.getUser ( ), "Game." .. sAction, unpack ( arg ) ) end

-- From its beginning, even if it is still heard.
function Main.play ( nSound )
    hud.stopSound ( this.getUser ( ), nSound )
    hud.playSound ( this.getUser ( ), nSound, 255, false )
end

function Main.playMusic ( sName ) music.playAdditional ( application.getCurrentUserScene ( ), sName, 2 ) end
