-- Prosody: people, texts, groups, cabins and files. Browsers reach it through nginx.
Include "/srv/tremzor/deploy/settings.cfg.lua" -- comes with each version; whatever you set below it counts instead
local domain = "family.example"
local secret = "SECRET" -- of the relay for calls: turnserver.conf has the same one

turn_external_host = "turn." .. domain
turn_external_secret = secret
turn_external_tcp = true

VirtualHost (domain)

Component ("groups." .. domain) "muc"
	modules_enabled = { "muc_mam"; "cabins"; "talking_device"; "message_moderation" }

Component ("share." .. domain) "http_file_share"
	http_external_url = "https://share." .. domain .. "/"

-- The second way in, and the reports that people send to whoever runs the server.
Component ("update." .. domain) "websocket"
	modules_enabled = { "reports" }
	reports_file = "/var/lib/prosody/reports.txt"
