-- Looks at the tower, from nearby while it grows and from afar before and after that.

nHeight = 3
nDistance = 26
nAngle = 40
nWantedHeight = 3
nWantedDistance = 26
bOrbits = true

function Camera.onOrbit ( nTop )
    -- The lamp stays below the texts, however high it is.
    this.nWantedHeight ( 1.2 + nTop * 0.6 )
    this.nWantedDistance ( 20 + nTop * 2 )
    this.bOrbits ( true )
end

function Camera.onFollow ( nTop )
    this.nWantedHeight ( nTop + 1.2 )
    this.nWantedDistance ( 17 )
    this.bOrbits ( false )
end

function Camera.onEnterFrame ( )
    local nTime = application.getLastFrameTime ( )
    local nShare = 1 - math.pow ( 0.2, nTime )
    this.nHeight ( math.interpolate ( this.nHeight ( ), this.nWantedHeight ( ), nShare ) )
    this.nDistance ( math.interpolate ( this.nDistance ( ), this.nWantedDistance ( ), nShare ) )
    if this.bOrbits ( ) then
        this.nAngle ( this.nAngle ( ) + 4 * nTime )
    else
        -- Back to where both axes of the gull are seen alike, the short way.
        local nTurn = math.mod ( this.nAngle ( ) - 45 + 540, 360 ) - 180
        this.nAngle ( this.nAngle ( ) - nTurn * nShare )
    end

    -- An upright screen shows less to the sides.
    local nDistance = this.nDistance ( ) * math.max ( 1, 1.1 / application.getCurrentUserViewportAspectRatio ( ) )
    local hCamera = this.getObject ( )
    local y = this.nHeight ( )
    object.setTranslation ( hCamera, math.sin ( this.nAngle ( ) ) * nDistance, y + nDistance * 0.22,
                            math.cos ( this.nAngle ( ) ) * nDistance, object.kGlobalSpace )
    object.lookAt ( hCamera, 0, y, 0, object.kGlobalSpace, 1 )
end
