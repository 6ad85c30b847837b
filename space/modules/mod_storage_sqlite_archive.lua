-- Archives in one SQLite file, by Prosody's own "sql". Its "internal" reads a person's whole archive for each page of
-- it, and everybody waits. What "internal" kept here before comes along at the first start; its files stay.
-- A text that can't be kept goes back to its writer. Prosody alone would deliver it to whoever is there, and lose it.
local storagemanager = require "core.storagemanager";
local errors = require "util.error";
local st = require "util.stanza";
local files = storagemanager.load_driver(module.host, "internal");
local sql = storagemanager.load_driver(module.host, "sql");
local missing = "No SQLite: is lua-dbi-sqlite3 installed?";

-- The first start ------------------------------------------------------
local function connect()
	local engine;
	for _, other in pairs(module:shared "/*/sql/connections") do
		if other.params.driver == "SQLite3" then engine = other; end
	end
	assert(engine, missing);
	assert(engine:connect());
	-- Whoever writes shall not wait for whoever reads, as a backup does. Not possible in a transaction.
	if engine.conn.autocommit then engine.conn:autocommit(true); end
	engine:select "PRAGMA journal_mode=WAL";
	engine:select "PRAGMA journal_size_limit=16000000"; -- else the log keeps the room that a move took
	if engine.conn.autocommit then engine.conn:autocommit(false); end
	-- Without it a page of a chat that has been quiet for long is looked for among all that was written since.
	engine:transaction(engine.execute, engine, [[CREATE INDEX IF NOT EXISTS "archive_of_chat"
		ON "prosodyarchive" ("host","user","store","with")]]);
	return engine;
end

local is_taken = [[SELECT 1 FROM "prosody" WHERE "host"=? AND "user"=? AND "store"='taken_over' AND "key"=?]];
local note_taken = [[INSERT INTO "prosody" ("host","user","store","key","type","value")
	VALUES (?,?,'taken_over',?,'boolean','true')]];
local add = [[INSERT OR IGNORE INTO "prosodyarchive" ("sort_id","host","user","store","key","when","with","type","value")
	VALUES (?,?,?,?,?,?,?,'xml',?)]];

-- Everything of a person or nothing: the next start tries again.
local function move(engine, old, store, user)
	local owner = user or "";
	if engine:select(is_taken, module.host, owner, store)() then return; end
	local first = engine:select [[SELECT MIN("sort_id") FROM "prosodyarchive"]]()[1] or 1;
	local entries, count = assert(old:find(user, { total = true }));
	if not count then -- Prosody 13 doesn't tell it, and ends at a damaged entry without a word
		local last;
		count = 0;
		for id in assert(old:find(user)) do count, last = count + 1, id; end
		assert(last == old:find(user, { reverse = true })(), "An entry is damaged");
	end
	if count == 0 then return; end
	local place = first - count; -- before whatever came since, and upwards: the other way takes twice the room
	for id, stanza, when, with in entries do
		engine:insert(add, place, module.host, owner, store, id, when, with or "", tostring(stanza));
		place = place + 1;
	end
	engine:insert(note_taken, module.host, owner, store);
	module:log("info", "Moved %d entries of %s from files into SQLite", count, owner);
end

local function take_over(store)
	local old, engine = files:open(store, "archive"), connect();
	local owners = { [""] = true }; -- whose photos are whose is kept in one list for all
	for user in old:users() do owners[user] = true; end
	for user in pairs(owners) do
		local ok, problem = engine:transaction(move, engine, old, store, user ~= "" and user or nil);
		if not ok then module:log("error", "The archive of %s stays behind: %s", user, problem); end
	end
end

-- What can't be kept ----------------------------------------------------
local failed = false; -- the last stanza for the archive didn't get in

-- Calls go on with a full disk: the body of their steps is empty.
local function is_lost(stanza)
	return failed and stanza.attr.type ~= "error" and (stanza:get_child_text("body") or "") ~= "";
end

local disk_full = errors.new({ type = "wait"; condition = "resource-constraint"; text = "На сервере нет места" });

local function give_back(event)
	local lost = is_lost(event.stanza);
	failed = false;
	if lost then
		event.origin.send(st.error_reply(event.stanza, disk_full));
		return true;
	end
end
for _, kind in ipairs { "pre-message/bare", "pre-message/full", "message/bare", "message/full" } do
	module:hook(kind, give_back, -0.1); -- after the archive, before other devices hear of it
end

local said; -- in a room, the last time, with its writer
module:hook("muc-occupant-groupchat", function (event) said = event; end, -1000);
module:hook("muc-add-history", function (event) return is_lost(event.stanza) and true or nil; end, -0.1);
module:hook("muc-broadcast-message", function (event)
	local lost = is_lost(event.stanza);
	failed = false;
	if lost and said and said.stanza == event.stanza then
		local answer = st.error_reply(event.stanza, disk_full);
		answer.attr.to = said.from;
		said.origin.send(answer);
		return true;
	end
end, -1);

-- The archives ----------------------------------------------------------
local function is_disk_low()
	local spare = module:get_option_number("archive_spare_room", 0);
	if spare == 0 then return false; end
	local df = io.popen("df -B1 --output=avail '" .. prosody.paths.data .. "'");
	local free = tonumber(df:read("*a"):match("%d+"));
	df:close();
	return free and free < spare;
end

local function fail() return nil, missing; end
local nothing = setmetatable({ caps = {} }, { __index = function () return fail; end });

local driver = {};

function driver:open(store, kind)
	local archive = sql and sql:open(store, kind) or nothing;
	if kind ~= "archive" then return archive; end
	local ok, problem = pcall(take_over, store);
	if not ok then module:log("error", "No archive, so no texts: %s", problem); end
	local append = archive.append;
	function archive.append(...)
		if store == "uploads" and is_disk_low() then return nil, disk_full; end
		local id, why = append(...);
		if not id and why ~= "quota-limit" then id, why = append(...); end -- a former failure is told once more
		failed = not id;
		return id, failed and store == "uploads" and disk_full or why; -- who sends a photo reads the reason
	end
	return archive;
end

function driver:purge(user) return sql and sql:purge(user); end

module:provides("storage", driver);
