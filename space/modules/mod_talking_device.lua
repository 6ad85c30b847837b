-- A person with several devices in a room is shown and reached by the one that talks there. A stock server takes the
-- one that came first, and names the devices in no fixed order. Whoever begins to talk on another device is told on the
-- former one, which nobody hears from then on.
local muji = "urn:xmpp:jingle:muji:0";

local function talks(presence)
	return presence ~= nil and presence.attr.type == nil and presence:get_child("muji", muji) ~= nil;
end

local function begins(presence)
	return presence:get_child("muji", muji):get_child("preparing") ~= nil;
end

local function put_first(event)
	local stanza, occupant = event.stanza, event.dest_occupant or event.occupant;
	if talks(stanza) then
		-- A device that merely goes on, or comes back from a broken line, takes nothing away.
		if begins(stanza) or not talks(occupant:get_presence()) then occupant.jid = stanza.attr.from; end
		return;
	end
	-- Who comes in or listens on another device takes nothing from the one that talks. A device whose line broke still
	-- counts as talking for a while, and isn't to be put before it.
	if occupant.jid ~= stanza.attr.from and talks(occupant:get_presence()) then return; end
	-- Who leaves the call on one device may talk on through another.
	for address, presence in occupant:each_session() do
		if address ~= stanza.attr.from and talks(presence) then occupant.jid = address; end
	end
end
module:hook("muc-occupant-pre-join", put_first, -100); -- after whoever may refuse
module:hook("muc-occupant-pre-change", put_first, -100);

local function sessions_from_primary(occupant)
	local addresses = { occupant.jid };
	for address in pairs(occupant.sessions) do
		if address ~= occupant.jid then addresses[#addresses + 1] = address; end
	end
	local at = 0;
	return function () at = at + 1; return addresses[at]; end
end

local patched;
local function order_items(event)
	local room_mt = getmetatable(event.room).__index;
	if patched == room_mt then return; end
	patched = room_mt;
	local build_item_list = room_mt.build_item_list;
	function room_mt:build_item_list(occupant, x, is_anonymous, ...)
		local ordered = setmetatable({ each_session = sessions_from_primary }, { __index = occupant });
		build_item_list(self, ordered, x, is_anonymous, ...);
		if not is_anonymous and talks(occupant:get_presence()) then
			x:tag("talking", { xmlns = "urn:tremzor:talking-device:1", device = occupant.jid }):up();
		end
		return x;
	end
end
module:hook("muc-room-pre-create", order_items, 100);
module:hook("muc-occupant-pre-join", order_items, 100);
