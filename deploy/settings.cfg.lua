-- What suits every family. Prosody reads it before /etc/prosody/prosody.cfg.lua: what you write there counts.
-- Behind each line stands what Prosody would do without it.
plugin_paths = { "/srv/tremzor/modules" }
http_ports = { 5280 }
c2s_ports, https_ports, component_ports = {}, {}, {}
modules_disabled = { "s2s"; "s2s_auth_certs"; "offline" } -- no other servers; the archive holds what was missed
modules_enabled = {
	"disco"; "roster"; "saslauth"; "websocket"; "smacks"; "csi_simple"; "carbons"; "mam"; "blocklist";
	"pep"; "bookmarks"; "private"; "vcard4"; "vcard_legacy"; "ping"; "time"; "turn_external"; "avatar_evolution";
	"whole_files"; -- for films that other programs send without encryption
	"admin_shell"; -- for prosodyctl
} -- not "limits": it makes long texts slow

storage = { -- read a person's whole archive for each page of it, while everybody waits
	archive = "sqlite_archive"; muc_log = "sqlite_archive"; uploads = "sqlite_archive";
}
sql = { driver = "SQLite3"; database = "archive.sqlite" }
archive_spare_room = 1024 * 1024 * 1024 -- let photos take the room on the disk that texts need
archive_expires_after = "never" -- delete texts after a week
muc_log_expires_after = "never" -- in groups too
storage_archive_item_limit = 1000000 -- keep no more than 10000 texts of a person or group
max_archive_query_results = 250 -- tell the past in small pieces, which takes longer
c2s_stanza_size_limit = 1024 * 1024 -- end the line at a text of more than 256 KB, as sealed ones can be
network_default_read_size = 256 * 1024 -- take a minute for a film of 100 MB
pep_max_items = 1000 -- forget the oldest of more than 256 groups and cabins
muc_room_cache_size = 10000 -- read all rooms but 100 from the disk whenever anybody signs in, while everybody waits
muc_tombstones = false -- let nobody use the name of a group that ended for a month
smacks_max_queue_size = 2000 -- make who lost the line in a long history sign in anew
smacks_hibernation_time = 60 -- show somebody who lost the line as present for ten minutes

http_file_share_size_limit = 256 * 1024 * 1024 -- take files of up to 10 MB
http_file_share_daily_quota = 10 * 1024 * 1024 * 1024 -- take 100 MB a day from each person
http_file_share_expires_after = 100 * 365 * 24 * 3600 -- delete photos after a week
