-- Lets Debian's profanity, the other program in our tests, exchange encryption keys here. Without this
-- 1. it looks for publish-options on the domain instead of the account;
-- 2. it knows "no such node" only by the numeric code that errors once had;
-- 3. its first keys are published without options, so that only contacts could read them;
-- 4. it asks whoever enters a room for his devices at his full address, takes the refusal for "none", and then
--    writes without keys for him.
local filters = require "util.filters";
local jid = require "util.jid";
local st = require "util.stanza";
local xmlns_pubsub = "http://jabber.org/protocol/pubsub";
local keys = "eu.siacs.conversations.axolotl";

module:add_feature(xmlns_pubsub .. "#publish-options");

module:hook("iq/bare/" .. xmlns_pubsub .. ":pubsub", function (event)
	local pubsub = event.stanza.tags[1];
	local publish = pubsub:get_child("publish");
	if not publish or (publish.attr.node or ""):sub(1, #keys) ~= keys or pubsub:get_child("publish-options") then return; end
	pubsub:add_direct_child(st.stanza("publish-options", { xmlns = xmlns_pubsub })
		:tag("x", { xmlns = "jabber:x:data", type = "submit" })
			:tag("field", { var = "FORM_TYPE", type = "hidden" }):text_tag("value", xmlns_pubsub .. "#publish-options"):up()
			:tag("field", { var = "pubsub#access_model" }):text_tag("value", "open"):reset());
end, 10); -- before the module that stores them

module:hook("pre-iq/full", function (event)
	local stanza = event.stanza;
	local items = stanza.attr.type == "get" and stanza:find("{" .. xmlns_pubsub .. "}pubsub/items");
	if not items or items.attr.node ~= keys .. ".devicelist" then return; end
	stanza.attr.to = jid.bare(stanza.attr.to);
	module:send(stanza, event.origin);
	return true;
end, 10);

local codes = {
	["bad-request"] = "400"; ["forbidden"] = "403"; ["item-not-found"] = "404"; ["not-allowed"] = "405";
	["conflict"] = "409"; ["feature-not-implemented"] = "501"; ["service-unavailable"] = "503";
};

local function add_code(stanza)
	if not st.is_stanza(stanza) or stanza.attr.type ~= "error" then return stanza; end
	local _, condition = stanza:get_error();
	local copy = st.clone(stanza);
	local err = copy:get_child("error"); -- a carbon of an error may come without it
	if err then err.attr.code = codes[condition]; end
	return copy;
end

local function watch(session)
	if session.type == "c2s_unauthed" or session.type == "c2s" then
		filters.add_filter(session, "stanzas/out", add_code);
	end
end

function module.load() filters.add_filter_hook(watch); end
function module.unload() filters.remove_filter_hook(watch); end
