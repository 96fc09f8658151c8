-- The time of day: from 0, when the sun goes down, to 1, when it is night. Belongs to the evening sky, which lies
-- over that of the night.

nDusk = 0
nWanted = 0

function Sunset.onDusk ( nDusk )
    this.nWanted ( nDusk )
end

function Sunset.onEnterFrame ( )
    local nTime = application.getLastFrameTime ( )
    local nDusk = math.interpolate ( this.nDusk ( ), this.nWanted ( ), 1 - math.pow ( 0.4, nTime ) )
    if math.abs ( nDusk - this.nWanted ( ) ) < 0.002 then nDusk = this.nWanted ( ) end
    this.nDusk ( nDusk )
    shape.setMeshOpacity ( this.getObject ( ), 1 - nDusk )
    local hScene = application.getCurrentUserScene ( )
    object.setVisible ( scene.getTaggedObject ( hScene, "Night" ), nDusk > 0 )
    light.setColor ( scene.getTaggedObject ( hScene, "Sun" ), this.mix ( 1, 0.78, 0.5, 0.25, 0.32, 0.55 ) )
    light.setColor ( scene.getTaggedObject ( hScene, "Sky" ), this.mix ( 0.5, 0.4, 0.42, 0.12, 0.15, 0.3 ) )
    scene.setAmbientColor ( hScene, this.mix ( 0.42, 0.36, 0.4, 0.16, 0.2, 0.36 ) )
    scene.setBloomIntensity ( hScene, 0.3 + 1.2 * nDusk )
    scene.setOceanUnderwaterFogColor ( hScene, this.mix ( 0.16, 0.36, 0.5, 0.06, 0.1, 0.24 ) )
    scene.setOceanSurfaceColor ( hScene, this.mix ( 1, 0.8, 0.75, 0.15, 0.2, 0.42 ) )
end

-- The colour at this time, between that of the evening and that of the night.
function Sunset.mix ( r, g, b, nNightR, nNightG, nNightB )
    return math.vectorInterpolate ( r, g, b, nNightR, nNightG, nNightB, this.nDusk ( ) )
end
