-- For tests only: does what no client may. Each call is POST /control/NAME with a text as its body.
--   people  "anna:secret boris:secret": makes these accounts, mutual contacts
--   inject  one stanza, delivered as if its "from" had sent it
--   recall  one message with a "stamp": its recipient's archive holds it as if it had come then
--   cut     a bare or full JID: its sockets drop without a word, and the stream can be resumed; answers how many
--   circle  "Экипаж anna boris": makes a circle with a cabin, or changes its people; without any it goes
--   xp      "anna 1438": what the account's server counts for her
--   kick    a bare or full JID: its sessions end with a stream error
local datetime = require "util.datetime";
local jid = require "util.jid";
local modulemanager = require "core.modulemanager";
local destroy_session = require "core.sessionmanager".destroy_session;
local parse = require "util.xml".parse;
local people = module:depends "people";
local archive = module:open_store("archive", "archive");

local function each_session(address, act)
	local wanted, found = jid.prep(address), {};
	for full, session in pairs(prosody.full_sessions) do
		if full == wanted or jid.bare(full) == wanted then found[#found + 1] = session; end
	end
	for _, session in ipairs(found) do act(session); end
	return tostring(#found);
end

local function refused(reason) return { status_code = 400; body = tostring(reason) }; end

module:depends "http";
module:provides("http", {
	name = "control";
	default_path = "/control";
	route = {
		["POST /people"] = function (event)
			local ok, problem = people.add_people(event.request.body);
			return ok and "made" or refused(problem);
		end;
		["POST /inject"] = function (event)
			local stanza, problem = parse(event.request.body);
			if not stanza then return refused(problem); end
			stanza.attr.xmlns = nil;
			module:send(stanza);
			return "sent";
		end;
		["POST /recall"] = function (event)
			local message, problem = parse(event.request.body);
			if not message then return refused(problem); end
			local when = datetime.parse(message.attr.stamp);
			message.attr.stamp, message.attr.xmlns = nil, nil;
			local id;
			id, problem = archive:append(jid.node(message.attr.to), nil, message, when, jid.bare(message.attr.from));
			return id or refused(problem);
		end;
		["POST /cut"] = function (event)
			local sockets = 0;
			each_session(event.request.body, function (session)
				if not session.conn then return; end
				sockets = sockets + 1;
				session.conn:close();
			end);
			return tostring(sockets);
		end;
		["POST /circle"] = function (event)
			local cabins = modulemanager.get_module("groups." .. module.host, "cabins");
			local made, problem = cabins.set_circle(event.request.body);
			return made and tostring(made) or refused(problem);
		end;
		["POST /xp"] = function (event)
			local evolution = modulemanager.get_module(module.host, "avatar_evolution");
			local set, problem = evolution.set_xp(event.request.body);
			return set and "set" or refused(problem);
		end;
		["POST /kick"] = function (event)
			return each_session(event.request.body, function (session)
				-- One that waits for its line has nothing to close: mod_websocket would only keep it for ever.
				if not session.conn then return destroy_session(session, "Ended by a test"); end
				session:close({ condition = "policy-violation"; text = "Ended by a test" });
			end);
		end;
	};
});
