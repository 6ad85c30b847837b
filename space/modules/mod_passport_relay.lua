-- Stands in for the space's Telegram bots: confirms that a Telegram account is the user's, and tells what they know.
local json = require "util.json";
local list = require "util.array";
local id = require "util.id";
local formdecode = require "util.http".formdecode;
local escape = require "util.stanza".xml_escape;
local datetime = require "util.datetime";

local code_form = "^bind_" .. ("[0-9a-f]"):rep(24) .. "$";
local code_life = 900;
local codes, tokens = {}, {};

local function as_json(value, status)
	return { status_code = status or 200; headers = { content_type = "application/json" }; body = json.encode(value) };
end

local function page(title, content)
	local body = "<!doctype html><meta charset=utf-8><title>" .. title .. "</title><h1>" .. title .. "</h1>" .. content;
	return { status_code = 200; headers = { content_type = "text/html; charset=utf-8" }; body = body };
end

local function person_of(event)
	return tokens[(event.request.headers.authorization or ""):match("^Bearer (%S+)$") or ""];
end

local function snapshot(person)
	local now = datetime.datetime();
	return {
		telegram = person; updatedAt = now;
		services = {
			vpn = { title = "VPN"; bot = "vpn"; updatedAt = now; items = list {};
				stats = list { { label = "Тариф"; value = "MERIDAX" }, { label = "Оплачено до"; value = "14.02.2027" } } };
			shop = { title = "Магазин"; bot = "shop"; updatedAt = ""; stats = list {};
				items = list { { title = "Музыка на год"; meta = "Выдано"; at = "12.12.2026" } } };
		};
	};
end

local function date_of(time) return os.date("!%Y-%m-%d", time); end

local function statistics(days)
	local now = os.time();
	local start = now - now % 86400 - (days - 1) * 86400;
	local daily = list {};
	for day = 0, days - 1 do
		daily[#daily + 1] = { date = date_of(start + day * 86400); earnedStars = day == 0 and 450 or 0 };
	end
	local function level(depth, rate, earned)
		return { depth = depth; rateBps = rate; earnedStars = earned; scope = "lifetime" };
	end
	local function rate(service, bps, lifetime, counts)
		return { serviceId = service; rateBps = bps; lifetime = lifetime; producerAvailable = counts };
	end
	local function silent(service)
		return { serviceId = service; availability = "unavailable"; earnedStars = json.null; paidCustomers = json.null };
	end
	return {
		schemaVersion = 1; source = "live"; currency = "XTR"; rubPerStar = "1.35"; updatedAt = datetime.datetime(now);
		period = { days = days; start = date_of(start) .. "T00:00:00Z"; ["end"] = datetime.datetime(now); scope = "period" };
		metrics = { clicks = 120; registrations = 14; paidCustomers = 3; earnedStars = 450 };
		balance = { availableStars = 300; lifetimeEarnedStars = 2150 };
		daily = daily;
		services = list {
			{ serviceId = "vpn"; availability = "available"; earnedStars = 450; paidCustomers = 3 }; silent "shop"; silent "sos";
		};
		campaigns = list {
			{ code = "spring"; name = "Весна"; clicks = 900; paidCustomers = 21; earnedStars = 2150; scope = "lifetime" };
		};
		levels = list { level(1, 5000, 2100), level(2, 200, 50), level(3, 100, 0) };
		links = { tracking = "https://" .. module.host .. "/vpn?ref=anna"; invite = json.null };
		webhooks = { url = ""; events = list {}; macros = list {}; availability = "unavailable" };
		policy = {
			version = "tremzor-affiliate-v2"; effectiveAt = json.null; activation = "pending"; basis = "sales-revenue";
			qualification = "none"; tree = list { { depth = 1; rateBps = 200 }, { depth = 2; rateBps = 100 } };
			services = list { rate("vpn", 5000, true, true), rate("shop", 300, false, false), rate("sos", 1000, true, false) };
		};
	};
end

local form = [[<form method="post" action="/bot"><input type="hidden" name="start" value="%s">
<label>Имя в Telegram <input name="name" value="anna_tg"></label> <button>Подтвердить</button></form>]];

module:depends "http";
module:provides("http", {
	name = "relay";
	default_path = "/";
	cors = { enabled = true; credentials = false; headers = { Authorization = true } };
	route = {
		["GET /v1/bind/*"] = function (_, code)
			if not code:match(code_form) then return 400; end
			local bound = codes[code];
			if not bound then return as_json { status = "pending" }; end
			if os.time() - bound.at > code_life then return 410; end
			return as_json { status = "confirmed"; token = bound.token; telegram = tokens[bound.token] };
		end;
		["GET /v1/passport"] = function (event)
			local person = person_of(event);
			return person and as_json(snapshot(person)) or 401;
		end;
		["GET /v1/partner"] = function (event)
			if not person_of(event) then return 401; end
			return as_json(statistics(tonumber((formdecode(event.request.url.query or "") or {}).days) or 30));
		end;
		["GET /bot"] = function (event)
			local start = formdecode(event.request.url.query or "").start or "";
			if start:match(code_form) then return page("Бот пространства", form:format(escape(start))); end
			return page("Бот пространства", "<p>Здесь откроется бот: " .. escape(start) .. "</p>");
		end;
		["POST /bot"] = function (event)
			local sent = formdecode(event.request.body or "");
			local code, name = sent.start or "", (sent.name or ""):match("^[%w_]+$");
			if not code:match(code_form) or not name then return 400; end
			local token = id.long();
			tokens[token] = { id = 42; username = name };
			codes[code] = { at = os.time(); token = token };
			return page("Готово", "<p>Вернитесь в приложение.</p>");
		end;
		["GET /v2/exchange-rates"] = as_json { data = { currency = "USDT"; rates = { RUB = "100.00"; USD = "1.00" } } };
		["GET /shop"] = page("Магазин", "<p>Здесь откроется бот магазина.</p>");
		["GET /vpn"] = page("VPN", "<p>Здесь откроется сайт VPN.</p>");
		["GET /partner/"] = page("Партнёр", "<p>Здесь откроется кабинет партнёра.</p>");
		["GET /support"] = page("Поддержка", "<p>Здесь откроется чат поддержки.</p>");
		["GET /fragment/*"] = page("Fragment", "<p>Здесь откроется магазин Telegram.</p>");
	};
});
