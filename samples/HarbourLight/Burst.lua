-- Particles that fly once.

function Burst.onInit ( )
    this.postEvent ( 3, "onGone" )
end

function Burst.onGone ( )
    scene.destroyRuntimeObject ( application.getCurrentUserScene ( ), this.getObject ( ) )
end
