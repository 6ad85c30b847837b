-- Prosody: people, texts, groups, cabins and files. Browsers reach it through nginx.
local domain = "family.example"
local secret = "SECRET" -- of the relay for calls: turnserver.conf has the same one

plugin_paths = { "/srv/tremzor/modules" }
http_ports = { 5280 }
c2s_ports, https_ports, component_ports = {}, {}, {}
modules_disabled = { "s2s"; "s2s_auth_certs"; "offline" } -- no other servers; the archive holds what was missed
modules_enabled = {
	"disco"; "roster"; "saslauth"; "websocket"; "smacks"; "csi_simple"; "carbons"; "mam"; "blocklist";
	"pep"; "bookmarks"; "private"; "vcard4"; "vcard_legacy"; "ping"; "time"; "turn_external"; "avatar_evolution";
	"admin_shell"; -- for prosodyctl
} -- not "limits": it makes long texts slow

-- Behind each line stands what Prosody would do without it.
archive_expires_after = "never" -- delete texts after a week
muc_log_expires_after = "never" -- in groups too
storage_archive_item_limit = 1000000 -- keep no more than 10000 texts of a person or group
max_archive_query_results = 250 -- tell the past in small pieces, which takes longer
c2s_stanza_size_limit = 1024 * 1024 -- end the line at a text of more than 256 KB, as sealed ones can be
network_default_read_size = 256 * 1024 -- take a minute for a film of 100 MB
smacks_hibernation_time = 60 -- show somebody who lost the line as present for ten minutes

turn_external_host = "turn." .. domain
turn_external_secret = secret
turn_external_tcp = true

VirtualHost (domain)

Component ("groups." .. domain) "muc"
	modules_enabled = { "muc_mam"; "cabins"; "talking_device"; "message_moderation" }

Component ("share." .. domain) "http_file_share"
	http_external_url = "https://share." .. domain .. "/"
	http_file_share_size_limit = 256 * 1024 * 1024 -- take files of up to 10 MB
	http_file_share_daily_quota = 10 * 1024 * 1024 * 1024 -- take 100 MB a day from each person
	http_file_share_expires_after = 100 * 365 * 24 * 3600 -- delete photos after a week

-- The second way in, and the reports that people send to whoever runs the server.
Component ("update." .. domain) "websocket"
	modules_enabled = { "reports" }
	reports_file = "/var/lib/prosody/reports.txt"
