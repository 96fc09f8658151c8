-- A boat that looks for the harbour. When it sees the lamp, it lights its lantern and comes nearer.

nX = 0
nZ = 0
-- How far it has come, from 0 to 1.
nWay = 0
bComes = false
nTime = 0
-- The sound of the first boat's bell, by its number in the bank. Those of the others follow.
kBoat1 = 23

function Boat.onInit ( )
    local x, y, z = object.getTranslation ( this.getObject ( ), object.kGlobalSpace )
    this.nX ( x )
    this.nZ ( z )
    this.nTime ( x )
end

function Boat.onSail ( )
    this.bComes ( false )
    this.nWay ( 0 )
    this.showLantern ( false )
end

-- Each boat has a bell of its own. One after the other, they ring how the music begins.
function Boat.onLampSeen ( nBoat )
    -- The next game may have begun.
    if not application.getCurrentUserSceneTaggedObject ( "Beam" ) then return end
    this.bComes ( true )
    this.showLantern ( true )
    hud.playSound ( application.getCurrentUser ( ), this.kBoat1 ( ) + nBoat - 1, 255, false )
end

function Boat.showLantern ( bVisible )
    object.setVisible ( group.getSubObjectAt ( this.getObject ( ), 1 ), bVisible )
end

function Boat.onEnterFrame ( )
    local nStep = application.getLastFrameTime ( )
    this.nTime ( this.nTime ( ) + nStep )
    if this.bComes ( ) then this.nWay ( math.interpolate ( this.nWay ( ), 0.6, 0.15 * nStep ) ) end
    local hBoat = this.getObject ( )
    local nLeft = 1 - this.nWay ( )
    local nWave = math.sin ( this.nTime ( ) * 80 )
    object.setTranslation ( hBoat, this.nX ( ) * nLeft, 0.08 * nWave, this.nZ ( ) * nLeft, object.kGlobalSpace )
    object.setRotationYPR ( hBoat, this.nX ( ) * 7, 0, 4 * math.sin ( this.nTime ( ) * 55 ), object.kGlobalSpace )
end
