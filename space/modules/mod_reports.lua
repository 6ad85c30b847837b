-- Takes the reports that people send to the developers, and answers each with a receipt.
local json = require "util.json";
local random = require "util.random";

local reports = module:get_option_string("reports_file");
-- Anybody can write here, and a full disk would stop the whole server.
local most_bytes = 100 * 1024 * 1024;

local function receipt_of(kind)
	local digits, letters = "", "";
	for byte in random.bytes(6):gmatch(".") do
		digits = digits .. byte:byte() % 10;
		letters = letters .. string.char(97 + byte:byte() % 26);
	end
	return kind .. "-" .. digits .. "-" .. letters;
end

module:depends "http";
module:provides("http", {
	name = "reports";
	default_path = "/report";
	cors = { enabled = true; credentials = false };
	route = {
		["POST"] = function (event)
			local report = json.decode(event.request.body or "");
			local kind = type(report) == "table" and type(report.kind) == "string" and report.kind:match("^[%a-]+$");
			if not kind then return 400; end
			local file, problem = io.open(reports, "a");
			if not file then module:log("error", "a report got lost: %s", problem); return 500; end
			if file:seek("end") + #event.request.body > most_bytes then
				file:close();
				module:log("error", "%s is full: no more reports until you take it away", reports);
				return 507;
			end
			local written = file:write(event.request.body, "\n");
			local kept, why = file:close(); -- a full disk says so only here
			if not (written and kept) then module:log("error", "a report got lost: %s", why); return 507; end
			local headers = { content_type = "application/json" };
			return { status_code = 200; headers = headers; body = json.encode { ok = true; id = receipt_of(kind) } };
		end;
	};
});
