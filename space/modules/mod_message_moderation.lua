-- Moderators retract messages of others (XEP-0425 from version 0.3 on). Debian's module speaks only the older form.
local st = require "util.stanza";
local jid = require "util.jid";
local id = require "util.id";
local datetime = require "util.datetime";
local muc = module:depends "muc";
local archive = module:open_store("muc_log", "archive");
local xmlns_moderate, xmlns_retract = "urn:xmpp:message-moderate:1", "urn:xmpp:message-retract:1";

module:hook("muc-disco#info", function (event)
	event.reply:tag("feature", { var = xmlns_moderate }):up();
end);

module:hook("iq-set/bare/" .. xmlns_moderate .. ":moderate", function (event)
	local origin, stanza = event.origin, event.stanza;
	local function refuse(kind, condition)
		origin.send(st.error_reply(stanza, kind, condition));
		return true;
	end
	local room = muc.get_room_from_jid(stanza.attr.to);
	if not room then return refuse("cancel", "item-not-found"); end
	local request = stanza.tags[1];
	local target, reason = request.attr.id, request:get_child_text("reason");
	if not target or not request:get_child("retract", xmlns_retract) then return refuse("modify", "bad-request"); end

	local occupant = room:get_occupant_jid(stanza.attr.from);
	if not occupant or room:get_role(occupant) ~= "moderator" then return refuse("auth", "forbidden"); end
	local node = jid.node(room.jid);
	local original = archive:get(node, target);
	if not original then return refuse("modify", "item-not-found"); end

	local function add_notice(message, name, attr)
		attr.xmlns, attr.id = xmlns_retract, target;
		message:tag(name, attr):tag("moderated", { xmlns = xmlns_moderate, by = occupant }):up();
		if reason then message:text_tag("reason", reason); end
		return message:reset();
	end
	local tombstone = st.message({ from = original.attr.from, type = "groupchat", id = original.attr.id });
	local removed = archive:set(node, target, add_notice(tombstone, "retracted", { stamp = datetime.datetime() }));
	if not removed then return refuse("wait", "resource-constraint"); end -- a full disk: it would come back
	local notice = st.message({ from = room.jid, type = "groupchat", id = id.medium() });
	room:broadcast_message(add_notice(notice, "retract", {}));
	origin.send(st.reply(stanza));
	return true;
end);

module:hook("muc-message-is-historic", function (event) -- the archive keeps the notice too
	if event.stanza.attr.from == event.room.jid and event.stanza:get_child("retract", xmlns_retract) then return true; end
end, 1);
