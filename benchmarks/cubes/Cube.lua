-- Turns the cube that it belongs to by one degree in each frame.

function Cube.onEnterFrame ( )
    object.rotate ( this.getObject ( ), 0, 1, 0, object.kLocalSpace )
end
