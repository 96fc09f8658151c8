-- A game that does next to nothing, so that what is measured is the player.

frames = 0

function Main.onInit ( )
    this.frames ( 1 )
end
