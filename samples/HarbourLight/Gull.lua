-- One of the two gulls. They take turns: while one brings a floor, the other fetches the next one.

-- The way it flies to and fro, with what hangs from its feet.
nX = 0
nY = 0
nZ = 0
bAlongX = true
-- Half a passage takes so long, in seconds.
nPassage = 2
-- Since the state began.
nTime = 0
nYaw = 0
nLayer = 0
-- Sounds, by their numbers in the bank.
kCry = 11
kWhoosh = 15

function Gull.onWait ( x, y, z )
    object.setTranslation ( this.getObject ( ), x, y, z, object.kGlobalSpace )
    object.setRotationYPR ( this.getObject ( ), 200, 0, 0, object.kGlobalSpace )
    this.sendStateChange ( "Waiting" )
end

function Gull.onCarry ( bAlongX, x, y, z, nPassage )
    this.aim ( x, y, z )
    this.bAlongX ( bAlongX )
    this.nPassage ( nPassage )
    this.sendStateChange ( "Carrying" )
end

function Gull.onLeave ( )
    this.sendStateChange ( "Leaving" )
end

function Gull.onCrown ( x, y, z )
    this.aim ( x, y, z )
    this.sendStateChange ( "Crowning" )
end

function Gull.onCircle ( y )
    this.aim ( 0, y, 0 )
    this.sendStateChange ( "Circling" )
end

-- Sits and looks around.
function Gull.Waiting_onEnter ( )
    this.begin ( 3 )
    hud.playSound ( application.getCurrentUser ( ), this.kCry ( ), 200, false )
end

function Gull.onCheer ( )
    this.sendStateChange ( "Cheering" )
end

function Gull.Cheering_onEnter ( )
    this.begin ( 4 )
    animation.setPlaybackMode ( this.getObject ( ), this.nLayer ( ), animation.kPlaybackModeOnce )
end

function Gull.Cheering_onLoop ( )
    this.passTime ( )
    if this.nTime ( ) > 2 then this.sendStateChange ( "Waiting" ) end
end

function Gull.Cheering_onLeave ( )
    animation.setPlaybackMode ( this.getObject ( ), this.nLayer ( ), animation.kPlaybackModeLoop )
end

-- Comes from far away, and turns where it has gone far enough.
function Gull.Carrying_onEnter ( )
    this.begin ( 1 )
    this.carry ( this.getWay ( ), 0 )
end

function Gull.Carrying_onLoop ( )
    this.passTime ( )
    this.carry ( this.getWay ( ), 0 )
    this.hang ( "Load", 0.6 )
end

function Gull.getWay ( )
    local nArrival = math.max ( 1 - this.nTime ( ) / 0.8, 0 )
    return -3.4 * math.cos ( 180 * this.nTime ( ) / this.nPassage ( ) ) - 14 * nArrival * nArrival
end

-- Rid of its load, it shoots up and away.
function Gull.Leaving_onEnter ( )
    this.begin ( 0 )
    this.hideRopes ( )
    hud.playSound ( application.getCurrentUser ( ), this.kWhoosh ( ), 255, false )
end

function Gull.Leaving_onLoop ( )
    this.passTime ( )
    local x, y, z = object.getTranslation ( this.getObject ( ), object.kGlobalSpace )
    local nStep = application.getLastFrameTime ( ) * ( 4 + 8 * this.nTime ( ) )
    this.flyTo ( x - math.sin ( this.nYaw ( ) ) * nStep, y + nStep * 0.4, z - math.cos ( this.nYaw ( ) ) * nStep )
end

-- Sets the lamp on the tower, then sits down on its roof.
function Gull.Crowning_onEnter ( )
    this.begin ( 1 )
    this.carry ( 20, 5 )
end

function Gull.Crowning_onLoop ( )
    this.passTime ( )
    local nLeft = math.max ( 1 - this.nTime ( ) / 2.2, 0 )
    local nSize = object.getScale ( application.getCurrentUserSceneTaggedObject ( "Lamp" ) )
    this.carry ( 20 * nLeft * nLeft, 5 * nLeft + 1.6 * nSize - 1.5 )
    this.hang ( "Lamp", 1.6 * nSize )
    if nLeft > 0 then return end
    this.hideRopes ( )
    this.onWait ( this.nX ( ), this.nY ( ) + 1.6 * nSize, this.nZ ( ) )
end

function Gull.Circling_onEnter ( )
    this.begin ( 2 )
end

function Gull.Circling_onLoop ( )
    this.passTime ( )
    local nAngle = 24 * this.nTime ( )
    this.flyTo ( 8 * math.sin ( nAngle ), this.nY ( ) + math.sin ( nAngle * 1.7 ), 8 * math.cos ( nAngle ) )
end

function Gull.aim ( x, y, z )
    this.nX ( x )
    this.nY ( y )
    this.nZ ( z )
end

-- Each clip fades in on one layer while the last one fades out on the other.
function Gull.begin ( nClip )
    this.nTime ( 0 )
    this.nLayer ( 1 - this.nLayer ( ) )
    local hGull, nLayer = this.getObject ( ), this.nLayer ( )
    animation.setCurrentClip ( hGull, nLayer, nClip )
    animation.setPlaybackCursor ( hGull, nLayer, 0 )
    animation.setPlaybackIgnoreIfCursorOutOfRange ( hGull, nLayer, false )
end

function Gull.onEnterFrame ( )
    local hGull, nLayer = this.getObject ( ), this.nLayer ( )
    local nLevel = math.min ( animation.getPlaybackLevel ( hGull, nLayer ) + 4 * application.getLastFrameTime ( ), 1 )
    animation.setPlaybackLevel ( hGull, nLayer, nLevel )
    animation.setPlaybackLevel ( hGull, 1 - nLayer, 1 - nLevel )
end

function Gull.passTime ( )
    this.nTime ( this.nTime ( ) + application.getLastFrameTime ( ) )
end

-- To a place that lies so far from the tower, and so much higher than it must.
function Gull.carry ( nWay, nHeight )
    local x, z = this.nX ( ), this.nZ ( )
    if this.bAlongX ( ) then x = x + nWay else z = z + nWay end
    this.flyTo ( x, this.nY ( ) + 3.1 + nHeight, z )
end

-- Below the gull, from ropes that end where the load is so high.
function Gull.hang ( sTag, nHeight )
    local x, y, z = object.getTranslation ( this.getObject ( ), object.kGlobalSpace )
    local hLoad = application.getCurrentUserSceneTaggedObject ( sTag )
    object.setTranslation ( hLoad, x, y - 1.6 - nHeight, z, object.kGlobalSpace )
    local hRopes = application.getCurrentUserSceneTaggedObject ( "Ropes" )
    local nRadius = object.getScale ( hLoad )
    if sTag == "Lamp" then nRadius = 0.2 * nRadius end
    object.setTranslation ( hRopes, x, y, z, object.kGlobalSpace )
    object.setScale ( hRopes, nRadius, 1, nRadius )
    object.setVisible ( hRopes, true )
end

function Gull.hideRopes ( )
    object.setVisible ( application.getCurrentUserSceneTaggedObject ( "Ropes" ), false )
end

-- Turns to where it flies, and leans into the curve.
function Gull.flyTo ( x, y, z )
    local hGull = this.getObject ( )
    local nFromX, nFromY, nFromZ = object.getTranslation ( hGull, object.kGlobalSpace )
    local nDX, nDZ = x - nFromX, z - nFromZ
    local nTurn = 0
    if math.abs ( nDX ) + math.abs ( nDZ ) > 0.001 then
        nTurn = math.mod ( math.atan2 ( -nDX, -nDZ ) - this.nYaw ( ) + 900, 360 ) - 180
        nTurn = nTurn * math.min ( 8 * application.getLastFrameTime ( ), 1 )
    end
    this.nYaw ( this.nYaw ( ) + nTurn )
    object.setTranslation ( hGull, x, y, z, object.kGlobalSpace )
    object.setRotationYPR ( hGull, this.nYaw ( ), 0, math.clamp ( nTurn * 4, -35, 35 ), object.kGlobalSpace )
end
