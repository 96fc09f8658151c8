-- Strolls over the square, around what stands there.

nTime = 0

function Guest.onInit ( )
    local hGuest = this.getObject ( )
    navigation.setNearestNode ( hGuest, hGuest )
    navigation.setSpeedLimit ( hGuest, math.random ( 1, 2 ) )
end

function Guest.onEnterFrame ( )
    local hGuest = this.getObject ( )
    if not navigation.getTargetNode ( hGuest ) then navigation.setRandomTargetNode ( hGuest ) end
    this.nTime ( this.nTime ( ) + application.getLastFrameTime ( ) )
    navigation.setHeightOffset ( hGuest, 0.12 * math.abs ( math.sin ( 400 * this.nTime ( ) ) ) )
end
