-- A ring of light that spreads where a floor has landed perfectly.

nTime = 0

function Ring.onEnterFrame ( )
    local hRing = this.getObject ( )
    local nShare = this.nTime ( ) + application.getLastFrameTime ( ) / 0.7
    this.nTime ( nShare )
    local nSize = application.getCurrentUserAIVariable ( "Main", "nTopRadius" ) + 1.4 * math.sqrt ( nShare )
    object.setScale ( hRing, nSize, 1, nSize )
    shape.setMeshOpacity ( hRing, 1 - nShare )
    if nShare >= 1 then scene.destroyRuntimeObject ( application.getCurrentUserScene ( ), hRing ) end
end
