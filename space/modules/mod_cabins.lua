-- Cabins: who has which, the cabins of circles, what the head of the space may do, and who may speak.
local st = require "util.stanza";
local jid = require "util.jid";
local uuid = require "util.uuid";
local now = require "util.time".monotonic;
local muc = module:depends "muc";
local xmlns_cabins, xmlns_space = "urn:tremzor:group-cabins:1", "urn:tremzor:space:0";
local xmlns_moderation, xmlns_cabin = "urn:tremzor:cabin-moderation:1", "urn:tremzor:cabin:0";
local xmlns_muji = "urn:xmpp:jingle:muji:0";
local master_password = module:get_option_string("cabins_master_password", "");

module:add_feature(xmlns_moderation);

local hex = "[0-9a-f]";
local uuid_form = table.concat({ hex:rep(8), hex:rep(4), hex:rep(4), hex:rep(4), hex:rep(12) }, "%-") .. "$";

local function is_named(room, prefix) return jid.node(room.jid):match("^" .. prefix .. uuid_form) ~= nil; end
local function is_private(room)
	return is_named(room, "music%-") and room:get_persistent() and room:get_members_only();
end
local function is_circle(room) return is_named(room, "music%-circle%-"); end

local function belongs(room, account)
	local affiliation = room:get_affiliation(account);
	return affiliation == "owner" or affiliation == "admin" or affiliation == "member";
end

-- Lists -----------------------------------------------------------------
local function list_of(account, wanted, name_of)
	local list = st.stanza("list");
	for room in muc.all_rooms() do
		if wanted(room) and belongs(room, account) then
			list:tag("cabin", { jid = room.jid, name = name_of and name_of(room) }):up();
		end
	end
	return list.tags;
end

local function answer(event, name, attr, children)
	attr.xmlns = xmlns_cabins;
	local reply = st.reply(event.stanza):tag(name, attr);
	for _, child in ipairs(children) do reply:add_child(child); end
	event.origin.send(reply);
	return true;
end

local function refuse(event, kind, condition)
	event.origin.send(st.error_reply(event.stanza, kind, condition));
	return true;
end

module:hook("iq-get/host/" .. xmlns_cabins .. ":private-cabins", function (event)
	return answer(event, "private-cabins", {}, list_of(jid.bare(event.stanza.attr.from), is_private));
end);

module:hook("iq-get/host/" .. xmlns_cabins .. ":cabins", function (event)
	local name_of = function (room) return room:get_name(); end
	return answer(event, "cabins", {}, list_of(jid.bare(event.stanza.attr.from), is_circle, name_of));
end);

module:hook("iq-get/host/" .. xmlns_cabins .. ":access", function (event)
	local address = event.stanza.tags[1].attr.room;
	local room = address and muc.get_room_from_jid(address);
	if not room or not is_circle(room) then return refuse(event, "cancel", "item-not-found"); end
	if not belongs(room, jid.bare(event.stanza.attr.from)) then return refuse(event, "auth", "forbidden"); end
	local members = st.stanza("list");
	for member in room:each_affiliation("member") do members:tag("member", { jid = member }):up(); end
	return answer(event, "access", { room = address }, members.tags);
end);

-- A moment later, so that an invitation with the cabin's name is there first.
local changed_at = {};
local function tell_changed(account)
	local waits = changed_at[account];
	changed_at[account] = now();
	if waits then return; end
	module:add_timer(1, function ()
		local left = changed_at[account] + 1 - now();
		if left > 0.01 then return left; end
		changed_at[account] = nil;
		local devices = prosody.bare_sessions[account];
		for _, session in pairs(devices and devices.sessions or {}) do
			module:send(st.message({ type = "headline", from = module.host, to = session.full_jid })
				:tag("changed", { xmlns = xmlns_cabins }));
		end
	end);
end

local function tell_everybody(event)
	if not is_named(event.room, "music%-") and not is_circle(event.room) then return; end
	for account in event.room:each_affiliation() do tell_changed(account); end
end
module:hook("muc-config-submitted", tell_everybody);
module:hook("muc-room-destroyed", tell_everybody);
module:hook("muc-set-affiliation", function (event)
	if is_named(event.room, "music%-") or is_circle(event.room) then tell_changed(event.jid); end
end);

-- The password of the join that makes a cabin is its PIN, which only travels along.
module:hook("muc-room-pre-create", function (event)
	if jid.node(event.room.jid):find("^music%-") then event.room._data.password = nil; end
end, -2);

-- "Экипаж anna boris" makes the circle's cabin or changes who is in it; without people it goes. For test_control.
function set_circle(text)
	local name, people = text:match("^(%S+)%s*(.*)$");
	if not name then return nil, "A circle needs a name"; end
	local room;
	for other in muc.all_rooms() do
		if is_circle(other) and other:get_name() == name then room = other; end
	end
	if people == "" then return not room or room:destroy(); end
	if not room then
		room = muc.create_room("music-circle-" .. uuid.generate() .. "@" .. module.host);
		room:set_name(name);
		room:set_persistent(true);
		room:set_public(false);
		room:set_members_only(true);
	end
	local domain, wanted = module.host:match("^[^.]+%.(.*)$"), {};
	for person in people:gmatch("%S+") do wanted[person .. "@" .. domain] = true; end
	for member in pairs(wanted) do
		if room:get_affiliation(member) ~= "member" then room:set_affiliation(true, member, "member"); end
	end
	local gone = {};
	for member in room:each_affiliation() do
		if not wanted[member] then gone[#gone + 1] = member; end
	end
	for _, member in ipairs(gone) do room:set_affiliation(true, member, "none"); end
	room:save(true);
	return room.jid;
end

-- Who may speak ---------------------------------------------------------
local versions = setmetatable({}, { __mode = "k" }); -- by loaded room

local function is_compatible(room)
	for _, occupant in room:each_occupant() do
		for _, presence in occupant:each_session() do
			local cabin = presence:get_child("cabin", xmlns_cabin);
			if presence:get_child("muji", xmlns_muji) and not (cabin and cabin.attr.mod == "1") then return false; end
		end
	end
	return true;
end

local function add_moderation(stanza, room)
	local version = versions[room] or { generation = uuid.generate(), revision = 0 };
	versions[room] = version;
	version.revision = version.revision + 1;
	local muted = room._data.muted_voices or {};
	stanza:tag("moderation", {
		xmlns = xmlns_moderation, room = room.jid, v = "1", generation = version.generation;
		revision = ("%d"):format(version.revision), compatible = is_compatible(room) and "1" or "0";
	});
	for nick, occupant in room:each_occupant() do
		local account = occupant.bare_jid;
		stanza:tag("user", { nick = jid.resource(nick), jid = account, muted = muted[account] and "1" or "0" }):up();
	end
	return stanza:reset();
end

local function mute(room, account, muted)
	local all = room._data.muted_voices or {};
	all[account] = muted or nil;
	room._data.muted_voices = all;
	room:save(true);
	for _, occupant in room:each_occupant() do
		for device in occupant:each_session() do
			module:send(add_moderation(st.message({ type = "headline", from = room.jid, to = device }), room));
		end
	end
end

-- The head of the space -------------------------------------------------
local wrong = {}; -- times of wrong passwords, by account

local function problem_with(secret, account)
	if master_password == "" then return "cancel", "service-unavailable"; end
	local recent = {};
	for _, time in ipairs(wrong[account] or {}) do
		if now() - time < 60 then recent[#recent + 1] = time; end
	end
	wrong[account] = recent;
	if #recent >= 5 then return "wait", "resource-constraint"; end -- the right one too, or guessing would go on
	if secret == master_password then return; end
	recent[#recent + 1] = now();
	return "auth", "not-authorized";
end

module:hook("iq-set/host/" .. xmlns_space .. ":space", function (event)
	local origin, stanza = event.origin, event.stanza;
	local space, sender = stanza.tags[1], stanza.attr.from;
	local action = space.attr.action;
	if action ~= "voice-state" then
		local kind, condition = problem_with(space:get_child_text("secret"), jid.bare(sender));
		if kind then return refuse(event, kind, condition); end
		if action == "unlock" then return origin.send(st.reply(stanza)) or true; end
	end
	local room = space.attr.room and muc.get_room_from_jid(space.attr.room);
	if not room or not jid.node(room.jid):find("^music%-") then return refuse(event, "cancel", "item-not-found"); end
	if action == "destroy" then
		room:destroy(nil, space:get_child_text("reason"));
		return origin.send(st.reply(stanza)) or true;
	end
	if not room:get_occupant_jid(sender) then return refuse(event, "auth", "forbidden"); end
	if action == "voice-mute" or action == "voice-allow" then
		local occupant = room:get_occupant_by_nick(room.jid .. "/" .. (space.attr.nick or ""));
		if not occupant or occupant.bare_jid ~= space.attr.target then return refuse(event, "modify", "bad-request"); end
		if action == "voice-mute" and not is_compatible(room) then return refuse(event, "modify", "not-acceptable"); end
		mute(room, occupant.bare_jid, action == "voice-mute");
	elseif action ~= "voice-state" then
		return refuse(event, "modify", "bad-request");
	end
	origin.send(add_moderation(st.reply(stanza), room));
	return true;
end);
