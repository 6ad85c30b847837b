-- Archives in one SQLite file, by Prosody's own "sql". Its "internal" reads a person's whole archive for each page of
-- it, and everybody waits. What "internal" kept here before comes along at the first start; its files stay.
local storagemanager = require "core.storagemanager";
local files = storagemanager.load_driver(module.host, "internal");
local sql = assert(storagemanager.load_driver(module.host, "sql"), "no SQLite: is lua-dbi-sqlite3 installed?");

local function connect()
	local engine;
	for _, other in pairs(module:shared "/*/sql/connections") do
		if other.params.driver == "SQLite3" then engine = other; end
	end
	assert(engine:connect());
	-- Whoever writes shall not wait for whoever reads: a backup would make texts get lost. Not possible in a transaction.
	if engine.conn.autocommit then engine.conn:autocommit(true); end
	engine:select "PRAGMA journal_mode=WAL";
	if engine.conn.autocommit then engine.conn:autocommit(false); end
	return engine;
end

local is_taken = [[SELECT 1 FROM "prosody" WHERE "host"=? AND "user"=? AND "store"='taken_over' AND "key"=?]];
local note_taken = [[INSERT INTO "prosody" ("host","user","store","key","type","value")
	VALUES (?,?,'taken_over',?,'boolean','true')]];
local add = [[INSERT OR IGNORE INTO "prosodyarchive" ("sort_id","host","user","store","key","when","with","type","value")
	VALUES (?,?,?,?,?,?,?,'xml',?)]];

local function take_over(engine, store)
	local old = files:open(store, "archive");
	for user in old:users() do
		local ok, problem = engine:transaction(function () -- everything of a person or nothing: the next start tries again
			if engine:select(is_taken, module.host, user, store)() then return; end
			local texts, count = old:find(user, { total = true });
			assert(texts, count);
			module:log("info", "Moving %d texts of %s", count, user);
			local first = engine:select [[SELECT MIN("sort_id") FROM "prosodyarchive"]]()[1] or 1;
			local place = first - count; -- before whatever came since
			for id, stanza, when, with in texts do
				engine:insert(add, place, module.host, user, store, id, when, with or "", tostring(stanza));
				place = place + 1;
			end
			engine:insert(note_taken, module.host, user, store);
		end);
		if not ok then module:log("error", "The texts of %s stay in the old archive: %s", user, problem); end
	end
end

local driver = {};

function driver:open(store, kind)
	local opened, problem = sql:open(store, kind);
	if opened and kind == "archive" then take_over(connect(), store); end
	return opened, problem;
end

function driver:purge(user) return sql:purge(user); end

module:provides("storage", driver);
