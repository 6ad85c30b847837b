-- One configuration for every private server. What differs comes from the environment
-- (Prosody reads ENV_NAME as the environment variable NAME); server.ts sets it. "+ 0" makes a number of it: Prosody 13
-- wants no "tonumber" here.
local home   = ENV_SPACE_HOME            -- this server's own folder: data, certificate, log
local code   = ENV_SPACE_CODE            -- the folder of this file
local domain = ENV_SPACE_DOMAIN
local port   = ENV_SPACE_PORT + 0        -- +0 TCP, +1 http and ws, +2 https and wss, +3 components, +4 TURN
local tested = ENV_SPACE_TESTED == "1"
local old_clients = ENV_SPACE_OLD_CLIENTS == "1" and "old_clients" or nil

-- What families have counts here too. Below stands only what differs.
Include "../deploy/settings.cfg.lua"

-- Process ---------------------------------------------------------------
run_as_root   = true          -- without it Prosody refuses to run as root, as it must in a container
data_path     = home .. "/data"
pidfile       = home .. "/prosody.pid"
admin_socket  = home .. "/admin.sock"
certificates  = home .. "/certs"
plugin_paths  = { code .. "/modules" }
installer_plugin_path = home .. "/installed"
log = {
	{ levels = { min = ENV_SPACE_LOG or "info" }, to = "file", filename = home .. "/prosody.log" };
	{ levels = { min = "warn" }, to = "console" };
}
archive_spare_room = 0        -- a developer's disk may be nearly full

-- Network: this machine only --------------------------------------------
interfaces = { "127.0.0.1" }
local_interfaces = { "127.0.0.1" }
c2s_ports       = { port }
http_ports      = { port + 1 }
https_ports     = { port + 2 }
component_ports = { port + 3 }
c2s_direct_tls_ports = {}
http_default_host = domain    -- clients from Node come to 127.0.0.1, without a name
https_ssl = { certificate = home .. "/certs/" .. domain .. ".crt", key = home .. "/certs/" .. domain .. ".key" }

-- Signing in ------------------------------------------------------------
authentication = "internal_hashed"
default_iteration_count = 4096         -- the stock 10000 only make tests wait
c2s_require_encryption = false         -- terminal clients on this machine come without TLS
allow_unencrypted_plain_auth = true
consider_websocket_secure = true       -- else ws:// is offered no mechanism at all

modules_enabled = {
	"disco"; "roster"; "saslauth"; "websocket"; "smacks"; "csi_simple"; "carbons"; "mam"; "blocklist";
	"pep"; "bookmarks"; "private"; "vcard4"; "vcard_legacy"; "ping"; "time"; "whole_files"; -- as families have them
	"tls"; "register";                 -- for terminal clients, and for new passwords
	"people";                          -- ours: accounts and their contacts, the "ready" line
	"push_gateway";
	-- "disco" stands in for what is off: the list would end at a gap.
	ENV_SPACE_TURN_SECRET ~= "" and "turn_external" or "disco"; -- a relay that nobody runs makes every call wait for it
	ENV_SPACE_VOICE_OWNER == "1" and "voice_owner" or "disco";
	ENV_SPACE_EVOLUTION == "1" and "avatar_evolution" or "disco";
}

turn_external_host   = "127.0.0.1"
turn_external_port   = port + 4
turn_external_secret = ENV_SPACE_TURN_SECRET
turn_external_tcp    = true

VirtualHost (domain)
	http_host = domain
	people = ENV_SPACE_PEOPLE          -- "anna:secret boris:secret"
	modules_enabled = tested and { "test_control"; "witness"; old_clients } or {}

Component ("groups." .. domain) "muc"
	name = "Groups"
	modules_enabled = { "muc_mam"; "message_moderation"; "talking_device"; ENV_SPACE_CABINS == "1" and "cabins" or "disco"; tested and "witness" or nil }
	cabins_master_password = ENV_SPACE_MASTER_PASSWORD
	muc_room_locking = false                -- a new room is open at once
	muc_room_default_public = true
	muc_room_default_persistent = true
	muc_room_default_members_only = false
	muc_room_default_public_jids = true     -- encryption needs to know who is there
	muc_room_default_change_subject = true
	muc_room_default_history_length = 20

-- Rooms as a stock server has them: without our moderation.
if tested then
	Component ("conference." .. domain) "muc"
		modules_enabled = { "muc_mam" }
		muc_room_locking = false
		muc_room_default_public_jids = true
end

-- The second way in, for when the first is blocked. Without a host of that name the TLS handshake is refused.
Component ("update." .. domain) "websocket"
	modules_enabled = { "reports" }
	reports_file = home .. "/reports.txt"
	http_host = "update." .. domain
	disco_hidden = true

Component ("share." .. domain) "http_file_share"
	http_host = "share." .. domain
	http_external_url = "https://share." .. domain .. "/"
	http_file_share_size_limit = ENV_SPACE_FILE_LIMIT + 0

-- The Telegram bots: binding, and what they know of the user
Component ("relay." .. domain) "passport_relay"
	http_host = "relay." .. domain
	disco_hidden = true
