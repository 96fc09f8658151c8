-- The light in the lamp, which goes round.

function Beam.onEnterFrame ( )
    object.rotateYPR ( this.getObject ( ), 50 * application.getLastFrameTime ( ), 0, 0, object.kGlobalSpace )
end
