-- A traffic light. This AI model belongs to the user, and runs as long as the game does.

-- Variables of the model, with their first values. A call reads one, a call with a value sets it.
rounds = 0

-- The first state in the file is the one that the model begins in.
function Main.Red_onEnter ( )
    this.switchOn ( "Red", "Stop." )
    this.postStateChange ( 2, "Green" )
end

function Main.Green_onEnter ( )
    this.rounds ( this.rounds ( ) + 1 )
    this.switchOn ( "Green", "Go. This is round " .. this.rounds ( ) .. "." )
    this.postStateChange ( 2, "Yellow" )
end

function Main.Yellow_onEnter ( )
    this.switchOn ( "Yellow", "Slow down." )
    this.postStateChange ( 1, "Red" )
end

-- Any other name is a function of the model.
function Main.switchOn ( sLight, sAdvice )
    local hUser = application.getCurrentUser ( )
    for i, sOther in { "Red", "Yellow", "Green" } do
        local nOpacity = 40
        if sOther == sLight then nOpacity = 255 end
        hud.setComponentOpacity ( hud.getComponent ( hUser, sOther ), nOpacity )
    end
    print ( sLight .. ": " .. sAdvice )
end

-- Makes a component of the interface. Places and sizes are in percent of the window's height. Colours go up to
-- 127; what is above makes pictures brighter than they are.
function Main.addShape ( sTag, kShapeType, nX, nY, nWidth, nHeight, nRed, nGreen, nBlue )
    local hShape = hud.newComponent ( application.getCurrentUser ( ), hud.kComponentTypeLabel, sTag )
    hud.setComponentShapeType ( hShape, kShapeType )
    hud.setComponentAspectInvariant ( hShape, true )
    hud.setComponentPosition ( hShape, nX, nY )
    hud.setComponentSize ( hShape, nWidth, nHeight )
    hud.setComponentBackgroundColor ( hShape, nRed, nGreen, nBlue, 255 )
    hud.setComponentBorderColor ( hShape, 0, 0, 0, 0 )
end

-- Handlers answer events, of the engine or of other scripts.
function Main.onInit ( )
    this.addShape ( "Sky", hud.kShapeTypeRectangle, 50, 50, 400, 100, 40, 52, 66 )
    this.addShape ( "Case", hud.kShapeTypeRoundRectangle, 50, 50, 28, 76, 14, 15, 18 )
    this.addShape ( "Red", hud.kShapeTypeEllipsoid, 50, 74, 20, 20, 127, 30, 25 )
    this.addShape ( "Yellow", hud.kShapeTypeEllipsoid, 50, 50, 20, 20, 127, 100, 20 )
    this.addShape ( "Green", hud.kShapeTypeEllipsoid, 50, 26, 20, 20, 30, 110, 45 )
    print ( "The traffic light starts. Close the window to end it." )
end

function Main.onApplicationWillQuit ( )
    print ( "The traffic light goes out." )
end
