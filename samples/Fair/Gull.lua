-- Flies around the square.

nAngle = 0

function Gull.onEnterFrame ( )
    this.nAngle ( this.nAngle ( ) + 40 * application.getLastFrameTime ( ) )
    local nAngle = this.nAngle ( )
    object.setTranslation ( this.getObject ( ), 6 * math.sin ( nAngle ), 8, 6 * math.cos ( nAngle ), object.kGlobalSpace )
    object.setRotationYPR ( this.getObject ( ), nAngle - 90, 0, 15, object.kGlobalSpace )
end
