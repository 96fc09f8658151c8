-- Players on one device throw balls and talk to each other. The first one holds the session, and the others join it. The
-- folder of the pack is named after the port.

bThrown = false

function Main.meet ( )
    local sPort = string.gsub ( application.getPackDirectory ( ), ".*/(%d+)/?$", "%1" )
    network.createServer ( string.toNumber ( sPort ) )
    if not network.getCurrentServer ( ) then network.setCurrentServer ( "127.0.0.1:" .. sPort ) end
end

function Main.Meeting_onEnter ( )
    this.meet ( )
end

function Main.Meeting_onLoop ( )
    local hServer = network.getCurrentServer ( )
    -- A host that was too busy to answer has sent the guest away.
    if not hServer then return this.meet ( ) end
    if server.getStatus ( hServer ) ~= server.kStatusConnected then return end
    local hSession = server.getCurrentSession ( hServer )
    if not hSession then
        server.setCurrentSession ( hServer, server.getSessionNameAt ( hServer, 0 ) )
    elseif session.getStatus ( hSession ) == session.kStatusConnected then
        log.message ( "Joined ", session.getName ( hSession ), " as ", user.getID ( application.getCurrentUser ( ) ) )
        this.sendStateChange ( "Playing" )
    end
end

-- The first ball of a guest goes to the host, the user 0.
function Main.Playing_onLoop ( )
    if not network.getCurrentServer ( ) then
        log.message ( "Alone" )
        this.sendStateChange ( "Alone" )
    elseif not this.bThrown ( ) and application.getUser ( 0 ) then
        this.bThrown ( true )
        this.throw ( 0 )
    end
end

function Main.Alone_onEnter ( )
end

function Main.throw ( nUser )
    local nID = user.getID ( application.getCurrentUser ( ) )
    if nUser ~= nID then user.postEvent ( application.getUser ( nUser ), 0.1, "Main", "onBall", nID ) end
end

function Main.onBall ( nUser )
    log.message ( "Ball from ", nUser )
    this.throw ( nUser )
end

function Main.onUserEnterSession ( nUser )
    log.message ( "Here is ", nUser )
    microphone.enable ( true )
    microphone.startDiffusion ( )
    microphone.addUserToDiffusionList ( nUser )
end

function Main.onUserLeaveSession ( nUser )
    log.message ( "Gone is ", nUser )
    microphone.removeUserFromDiffusionList ( nUser )
end
