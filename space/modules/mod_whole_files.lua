-- A player asks for a film from byte 0 on. Prosody 13 refuses that, and nothing plays; 0.12 sends the whole file.
local server = require "net.http.server";

module:hook_object_event(server, "GET /file_share/*", function (event)
	local headers = event.request.headers;
	if headers.range and not headers.range:match("^bytes=[1-9]%d*%-$") then headers.range = nil; end
end, 1);
