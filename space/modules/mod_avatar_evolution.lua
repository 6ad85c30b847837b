-- Experience: a visit a day gives 2, a talk a day gives 10, and levels grow with it. Days are Moscow's.
local st = require "util.stanza";
local jid = require "util.jid";
local rostermanager = require "core.rostermanager";
local xmlns = "urn:tremzor:avatar-evolution:1";
local records = module:open_store("avatar_evolution");

local visit_points, talk_points = 2, 10;
local talk_seconds = 120;        -- between the first text of a talk and the last
local level_xp = {
	0, 12, 36, 72, 120, 180, 252, 336, 432, 540, 660, 792, 936, 1092, 1260, 1440, 1650, 1890, 2160, 2460, 2820, 3240,
	3780, 4500, 5400
};

local function level_of(xp)
	local level = 1;
	for n, least in ipairs(level_xp) do if xp >= least then level = n; end end
	return level;
end

local function today() return os.date("!%Y-%m-%d", os.time() + 3 * 3600); end

local function record_of(user)
	local record = records:get(user) or { xp = 0 };
	if record.day ~= today() then record = { xp = record.xp, day = today() }; end
	return record;
end

local function credit(user, deed, points)
	local record = record_of(user);
	if record[deed] then return; end
	record[deed], record.xp = true, record.xp + points;
	records:set(user, record);
end

local function answer(event, attr, children)
	attr.xmlns, attr.v = xmlns, "1";
	local reply = st.reply(event.stanza):tag("evolution", attr);
	for _, child in ipairs(children or {}) do reply:tag("contact", child):up(); end
	event.origin.send(reply);
	return true;
end

local function own(event)
	local record = record_of(event.origin.username);
	return answer(event, {
		day = record.day; xp = string.format("%d", record.xp); level = tostring(level_of(record.xp));
		login = record.login and "1" or "0"; chat = record.chat and "1" or "0";
	});
end

module:hook("iq-set/host/" .. xmlns .. ":evolution", function (event)
	if event.origin.type ~= "c2s" then return; end
	credit(event.origin.username, "login", visit_points);
	return own(event);
end);

module:hook("iq-get/host/" .. xmlns .. ":evolution", function (event)
	if event.origin.type ~= "c2s" then return; end
	local asked = event.stanza:get_child("evolution", xmlns).tags;
	if #asked == 0 then return own(event); end
	local roster, levels = rostermanager.load_roster(event.origin.username, module.host), {};
	for _, contact in ipairs(asked) do
		local entry = roster[contact.attr.jid];
		local user, host = jid.split(contact.attr.jid);
		-- A namesake elsewhere opens nobody's record here.
		if #levels < 32 and host == module.host and entry and (entry.subscription == "to" or entry.subscription == "both") then
			levels[#levels + 1] = { jid = contact.attr.jid; level = tostring(level_of(record_of(user).xp)) };
		end
	end
	return answer(event, {}, levels);
end);

-- A talk is two texts from each side, the first and the last some minutes apart.
local talks = {}; -- today's
module:hook("pre-message/bare", function (event)
	local stanza, from = event.stanza, event.origin.username;
	local to, host = jid.split(stanza.attr.to);
	if not from or host ~= module.host or not to or from == to then return; end
	local encrypted = stanza:get_child("encrypted", "eu.siacs.conversations.axolotl");
	if stanza.attr.type ~= "chat" or not (stanza:get_child("body") or encrypted and encrypted:get_child("payload")) then
		return;
	end
	local day = today();
	if talks.day ~= day then talks = { day = day }; end
	local key = table.concat(from < to and { from, to } or { to, from }, " ");
	local talk = talks[key] or { began = os.time(); texts = {} };
	talks[key] = talk;
	local texts = talk.texts;
	texts[from] = (texts[from] or 0) + 1;
	if not talk.counted and texts[from] > 1 and (texts[to] or 0) > 1 and os.time() - talk.began >= talk_seconds then
		talk.counted = true;
		credit(from, "chat", talk_points);
		credit(to, "chat", talk_points);
	end
end);

-- For test_control: "anna 1438".
function set_xp(text)
	local user, xp = text:match("^(%S+) (%d+)$");
	if not user then return nil, "A name and a number"; end
	local record = record_of(user);
	record.xp = tonumber(xp);
	return records:set(user, record);
end
