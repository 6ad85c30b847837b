-- Creates the accounts named in people = "anna:secret boris:secret" and makes them each other's contacts:
-- encryption keys are published for contacts only. Then says on stdout that the server is ready.
local usermanager = require "core.usermanager";
local rostermanager = require "core.rostermanager";
local services = require "core.portmanager".get_active_services();

local function befriend(user, other)
	local jid = other .. "@" .. module.host;
	local roster = rostermanager.load_roster(user, module.host);
	if roster[jid] and roster[jid].subscription == "both" then return; end
	roster[jid] = { subscription = "both", groups = {} };
	rostermanager.save_roster(user, module.host, roster, jid);
end

-- Also called by test_control. Returns nil and a reason when an account can't be made.
function add_people(list)
	local names = {};
	for name, password in list:gmatch("([^%s:]+):(%S+)") do
		if not usermanager.user_exists(name, module.host) then
			local ok, problem = usermanager.create_user(name, password, module.host);
			if not ok then return nil, name .. ": " .. tostring(problem); end
		end
		names[#names + 1] = name;
	end
	for _, name in ipairs(names) do
		for _, other in ipairs(names) do
			if name ~= other then befriend(name, other); end
		end
	end
	return true;
end

-- Who is signed in, for whoever starts one more window.
module:depends "http";
module:provides("http", {
	default_path = "/people";
	route = {
		GET = function ()
			local names = {};
			for name in pairs(prosody.hosts[module.host].sessions) do names[#names + 1] = name; end
			return table.concat(names, " ");
		end;
	};
});

module:hook_global("server-started", function () -- runs before the first connection is read
	for _, service in ipairs { "c2s", "http", "https" } do
		if not next(services:get(service) or {}) then -- Prosody itself would go on without the port
			io.stderr:write("No port for ", service, ": is another server running?\n");
			module:add_timer(0, function ()
				prosody.main_thread:run(function () prosody.shutdown("No port for " .. service, 1); end);
			end);
			return;
		end
	end
	local ok, problem = add_people(module:get_option_string("people", ""));
	if not ok then module:log("error", "Account %s", problem); end
	io.stdout:write("ready\n");
	io.stdout:flush();
end);
