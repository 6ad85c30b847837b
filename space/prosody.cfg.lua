-- One configuration for every private server. What differs comes from the environment
-- (Prosody reads ENV_NAME as the environment variable NAME); server.ts sets it.
local home   = ENV_SPACE_HOME            -- this server's own folder: data, certificate, log
local code   = ENV_SPACE_CODE            -- the folder of this file
local domain = ENV_SPACE_DOMAIN
local port   = tonumber(ENV_SPACE_PORT)  -- +0 TCP, +1 http and ws, +2 https and wss, +3 components, +4 TURN
local tested = ENV_SPACE_TESTED == "1"
local old_clients = ENV_SPACE_OLD_CLIENTS == "1" and "old_clients" or nil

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
storage = { archive = "sqlite_archive"; muc_log = "sqlite_archive"; uploads = "sqlite_archive" }
sql = { driver = "SQLite3"; database = "archive.sqlite" }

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

-- Limits ----------------------------------------------------------------
c2s_stanza_size_limit = 1024 * 1024    -- stock: 256 KiB and the stream is closed; a sealed control can be 350 KB
network_default_read_size = 256 * 1024 -- stock: 4 KiB a turn, which takes a large upload minutes
c2s_timeout = 300
smacks_hibernation_time = 60           -- how long a cut stream can be resumed
smacks_max_queue_size = 2000

-- The archive keeps everything, for ever ---------------------------------
default_archive_policy = true          -- "roster" would keep contacts only
archive_expires_after  = "never"
muc_log_by_default     = true
muc_log_expires_after  = "never"
max_archive_query_results = 250        -- the catch-up asks for more than the stock 50
mam_include_total = true               -- left out by default when nothing expires
storage_archive_item_limit = 1000000   -- past the stock 10000 the oldest would go

modules_enabled = {
	"disco"; "roster"; "saslauth"; "tls"; "websocket";
	"carbons"; "smacks"; "csi_simple"; "mam";
	"pep"; "private"; "bookmarks"; "vcard4"; "vcard_legacy"; "blocklist";
	"ping"; "time"; "version"; "uptime"; "lastactivity"; "register"; "adhoc";
	"external_services";
	"people";                          -- ours: accounts and their contacts, the "ready" line
	"push_gateway";
	-- "disco" stands in for what is off: the list would end at a gap.
	ENV_SPACE_TURN_SECRET ~= "" and "turn_external" or "disco"; -- a relay that nobody runs makes every call wait for it
	ENV_SPACE_VOICE_OWNER == "1" and "voice_owner" or "disco";
	ENV_SPACE_EVOLUTION == "1" and "avatar_evolution" or "disco";
}
-- "offline" ignores the no-store hint, and the archive holds what was missed. "limits" stays out too:
-- it lets a client send 10 kB a second.
modules_disabled = { "s2s"; "s2s_auth_certs"; "offline" }
pep_max_items = 1000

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
	muc_tombstones = false                  -- the name of a destroyed room is free again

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
	http_file_share_size_limit = tonumber(ENV_SPACE_FILE_LIMIT)
	http_file_share_daily_quota = 10 * 1024 * 1024 * 1024
	http_file_share_expires_after = -1      -- never

-- The Telegram bots: binding, and what they know of the user
Component ("relay." .. domain) "passport_relay"
	http_host = "relay." .. domain
	disco_hidden = true
