-- A traffic light, seen in the terminal. This AI model belongs to the user, and runs as long as the game does.

-- Variables of the model, with their first values. A call reads one, a call with a value sets it.
rounds = 0

-- The first state in the file is the one that the model begins in.
function Main.Red_onEnter ( )
    print ( "Red: stop." )
    this.postStateChange ( 2, "Green" )
end

function Main.Green_onEnter ( )
    this.rounds ( this.rounds ( ) + 1 )
    print ( "Green: go. This is round " .. this.rounds ( ) .. "." )
    this.postStateChange ( 2, "Yellow" )
end

function Main.Yellow_onEnter ( )
    print ( "Yellow: slow down." )
    this.postStateChange ( 1, "Red" )
end

-- Handlers answer events, of the engine or of other scripts.
function Main.onInit ( )
    print ( "The traffic light starts. Close the window to end it." )
end

function Main.onApplicationWillQuit ( )
    print ( "The traffic light goes out." )
end
