-- For tests only: writes down what the server really took, one line of JSON each, before it answers the sender.
-- A text: its id, its sender, and who was in the room at that moment. A read mark: the id that it names.
local jid = require "util.jid";
local json = require "util.json";
local path = prosody.paths.data .. "/witnessed.jsonl";

local function witness(event)
	local stanza = event.stanza;
	local encrypted = stanza:get_child("encrypted", "eu.siacs.conversations.axolotl");
	local displayed = stanza:get_child("displayed", "urn:xmpp:chat-markers:0");
	if stanza.attr.type == "error" or not (displayed or encrypted and encrypted:get_child("payload")) then return; end
	local present = {};
	if event.room then
		-- A session isn't enough: whoever signs in anew hears nothing of a room before entering it again.
		for _, occupant in event.room:each_occupant() do present[#present + 1] = jid.node(occupant.bare_jid); end
	end
	local file = assert(io.open(path, "a"));
	file:write(json.encode({
		id = not displayed and stanza.attr.id or nil;
		displayed = displayed and displayed.attr.id;
		from = event.room and jid.resource(stanza.attr.from) or jid.node(stanza.attr.from);
		inRoom = event.room ~= nil;
		present = table.concat(present, " ");
		at = math.floor(require "util.time".now() * 1000);
	}), "\n");
	file:close();
end

if module:get_host_type() == "component" then
	module:hook("muc-broadcast-message", witness, 100);
else
	module:hook("message/bare", witness, 100);
end
