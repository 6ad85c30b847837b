-- Stands in for pushes: the server's half (XEP-0357, which Prosody lacks) and the gateway that knows the devices.
-- It sends nothing anywhere. A device with the token "silent" gets no confirmation.
local st = require "util.stanza";
local jid = require "util.jid";

local server_ns, gateway_ns = "urn:xmpp:push:0", "urn:tremzor:push:0";
local gateway = "push@" .. module.host .. "/gateway";

module:hook("account-disco-info", function (event)
	event.reply:tag("feature", { var = server_ns }):up();
end);

for _, action in ipairs { "enable", "disable" } do
	module:hook("iq-set/self/" .. server_ns .. ":" .. action, function (event)
		module:log("info", "pushes for %s: %s", event.origin.full_jid, action);
		event.origin.send(st.reply(event.stanza));
		return true;
	end);
end

module:hook("message/full", function (event)
	local message = event.stanza;
	if message.attr.to ~= gateway then return; end
	local register = message:get_child("register", gateway_ns);
	if register and register:get_child_text("token") ~= "silent" then
		local node = register:get_child_text("node");
		module:send(st.message({ type = "chat"; from = gateway; to = message.attr.from })
			:text_tag("registered", node, { xmlns = gateway_ns; request = message.attr.id }));
	end
	return true; -- a call that should wake a phone ends here too
end, 10);
