-- For tests only: writes down what the server really took, one line of JSON each, before it answers the sender.
-- A text: its id, its sender, and who had a session at that moment. A read mark: the id that it names.
local jid = require "util.jid";
local json = require "util.json";
local path = prosody.paths.data .. "/witnessed.jsonl";

local function witness(event)
	local stanza = event.stanza;
	local encrypted = stanza:get_child("encrypted", "eu.siacs.conversations.axolotl");
	local displayed = stanza:get_child("displayed", "urn:xmpp:chat-markers:0");
	if stanza.attr.type == "error" or not (displayed or encrypted and encrypted:get_child("payload")) then return; end
	local signed_in = {};
	for account in pairs(prosody.bare_sessions) do signed_in[#signed_in + 1] = jid.node(account); end
	local file = assert(io.open(path, "a"));
	file:write(json.encode({
		id = not displayed and stanza.attr.id or nil;
		displayed = displayed and displayed.attr.id;
		from = event.room and jid.resource(stanza.attr.from) or jid.node(stanza.attr.from);
		inRoom = event.room ~= nil;
		signedIn = table.concat(signed_in, " ");
		at = math.floor(require "util.time".now() * 1000);
	}), "\n");
	file:close();
end

if module:get_host_type() == "component" then
	module:hook("muc-broadcast-message", witness, 100);
else
	module:hook("message/bare", witness, 100);
end
