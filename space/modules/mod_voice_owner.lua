-- One device of an account has the voice: whoever claims it last. The other one hears that it lost it.
local st = require "util.stanza";
local jid = require "util.jid";
local uuid = require "util.uuid";
local now = require "util.time".monotonic;
local xmlns = "urn:tremzor:voice-owner:1";
local ttl = 60;

module:add_feature(xmlns);
module:add_feature("urn:tremzor:voice-owner:resume:1");

local grants = {}; -- by account: { device, request, token, time }

local function in_force(account)
	local grant = grants[account];
	if grant and now() - grant.time < ttl then return grant; end
	grants[account] = nil;
end

local function claim(account, device, request)
	local former = in_force(account);
	if former then
		module:send(st.message({ type = "headline", from = module.host, to = former.device })
			:tag("voice", { xmlns = xmlns, v = "1", state = "revoked", request = former.request, token = former.token }));
	end
	grants[account] = { device = device, request = request, token = uuid.generate(), time = now() };
	return grants[account];
end

module:hook("iq-set/host/" .. xmlns .. ":voice", function (event)
	local origin, stanza = event.origin, event.stanza;
	local voice, device = stanza.tags[1].attr, stanza.attr.from;
	local account = jid.bare(device);
	local function refuse(kind, condition)
		origin.send(st.error_reply(stanza, kind, condition));
		return true;
	end
	if origin.type ~= "c2s" then return refuse("auth", "forbidden"); end
	if voice.v ~= "1" or not voice.request then return refuse("modify", "bad-request"); end

	local grant = in_force(account);
	if voice.action == "claim" and (voice.kind == "call" or voice.kind == "room") then
		grant = claim(account, device, voice.request);
	elseif voice.action == "renew" or voice.action == "resume" or voice.action == "release" then
		if not grant then return refuse("cancel", "item-not-found"); end
		if grant.token ~= voice.token or grant.device ~= device then return refuse("cancel", "conflict"); end
		if voice.action == "release" then
			grants[account] = nil;
			origin.send(st.reply(stanza));
			return true;
		end
		grant.time = now();
	else
		return refuse("modify", "bad-request");
	end
	origin.send(st.reply(stanza)
		:tag("voice", { xmlns = xmlns, v = "1", request = voice.request, token = grant.token, ttl = tostring(ttl) }));
	return true;
end);
