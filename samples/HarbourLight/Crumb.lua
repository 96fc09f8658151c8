-- What falls off the tower, into the sea.

-- The number of the sound in the bank.
kSplash = 10

function Crumb.onFall ( nDirectionX, nDirectionZ, nSize )
    local hCrumb = this.getObject ( )
    if not dynamics.getBodyType ( hCrumb ) then
        object.setUniformScale ( hCrumb, nSize )
        dynamics.createSphereBody ( hCrumb, nSize / 2 )
    end
    dynamics.enableDynamics ( hCrumb, true )
    dynamics.enableCollisions ( hCrumb, true )
    dynamics.enableGravity ( hCrumb, true )
    dynamics.setMass ( hCrumb, nSize )
    dynamics.setBounce ( hCrumb, 0.4 )
    local nSpeed = math.random ( 1.5, 3 )
    dynamics.setLinearVelocity ( hCrumb, nDirectionX * nSpeed, 1, nDirectionZ * nSpeed, object.kGlobalSpace )
    -- In radians, unlike all other angles.
    dynamics.setAngularVelocity ( hCrumb, nDirectionZ * 2.6, 0, -nDirectionX * 2.6, object.kGlobalSpace )
    this.postEvent ( 8, "onGone" )
end

function Crumb.onEnterFrame ( )
    local x, y, z = object.getTranslation ( this.getObject ( ), object.kGlobalSpace )
    if y < -0.3 then
        local hSplash = scene.createRuntimeObject ( application.getCurrentUserScene ( ), "Splash" )
        object.setTranslation ( hSplash, x, 0, z, object.kGlobalSpace )
        hud.playSound ( application.getCurrentUser ( ), this.kSplash ( ), 120, false )
        this.onGone ( )
    end
end

function Crumb.onGone ( )
    scene.destroyRuntimeObject ( application.getCurrentUserScene ( ), this.getObject ( ) )
end
