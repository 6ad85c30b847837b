/**
 * The built-in hosts of the service. One file, so that another deployment changes them in one place,
 * or at build time through the environment.
 */
const env: Record<string, string | undefined> = import.meta.env ?? {}

/** The service space: the default account domain, with two managed endpoints. */
export const DEFAULT_XMPP_DOMAIN = env.VITE_XMPP_DOMAIN ?? 'kavinta.test'
export const DEFAULT_TURN_HOST = env.VITE_TURN_HOST ?? `turn.${DEFAULT_XMPP_DOMAIN}`
/** The retired server: the host and all of its subdomains are refused. */
export const LEGACY_HOST = env.VITE_LEGACY_HOST ?? 'old-space.test'

/** Public servers that tell a device its outside address, on port 19302. */
export const PUBLIC_STUN_HOSTS: readonly string[] = (env.VITE_STUN_HOSTS ?? 'one.stun.test two.stun.test').split(' ')

/** Where the service's own web application is served; its clock is the reference for time-checked messages. */
export const WEB_APP_ORIGIN = env.VITE_WEB_APP_ORIGIN ?? `https://web.${DEFAULT_XMPP_DOMAIN}`

/** Serves updates, relays and the second managed endpoint. */
export const UPDATE_HOST = env.VITE_UPDATE_HOST ?? `update.${DEFAULT_XMPP_DOMAIN}`
export const TELEGRAM_RELAY_URL = `https://${UPDATE_HOST}/tg`
export const REPORT_URL = `https://${UPDATE_HOST}/report`
export const TELEGRAM_API_BASE = env.VITE_TELEGRAM_API_BASE ?? 'https://telegram-api.test'
export const TELEGRAM_DOMAIN = new URL(TELEGRAM_API_BASE).hostname.split('.').slice(-2).join('.')
/** Id of the one bot whose token must never be used. */
export const DENIED_TELEGRAM_BOT = env.VITE_DENIED_TELEGRAM_BOT ?? '1000000001'

/** Where the Android app finds its own updates. */
export const ANDROID_UPDATES = `https://${UPDATE_HOST}/android/`

/** Of the push gateway's key pair, as browsers want it: 87 characters of base64url. Without it they get no pushes. */
export const PUSH_SERVER_KEY = env.VITE_PUSH_SERVER_KEY ?? ''
/**
 * The browsers' own push services: the space's gateway must deliver to each of them. One that begins with "*." stands
 * for every host below that name.
 */
export const PUSH_HOSTS: readonly string[] = (
  env.VITE_PUSH_HOSTS ?? 'fcm.googleapis.com updates.push.services.mozilla.com *.push.apple.com *.notify.windows.com'
).split(' ')

/** What the network radar asks: A and B at home, C abroad, W in a cloud at home. By default all are the space's own. */
export const RADAR_TARGETS: readonly { label: string; address: string }[] = [
  { label: 'A messenger ', address: env.VITE_RADAR_A1 ?? `${DEFAULT_XMPP_DOMAIN}/` },
  { label: 'A search    ', address: env.VITE_RADAR_A2 ?? `relay.${DEFAULT_XMPP_DOMAIN}/` },
  { label: 'B static    ', address: env.VITE_RADAR_B ?? `share.${DEFAULT_XMPP_DOMAIN}/` },
  { label: 'C empty     ', address: env.VITE_RADAR_C1 ?? `${UPDATE_HOST}/abroad/generate_204` },
  { label: 'C trace     ', address: env.VITE_RADAR_C2 ?? `${UPDATE_HOST}/abroad/cdn-cgi/trace` },
  { label: 'W gateway   ', address: env.VITE_RADAR_W ?? `${UPDATE_HOST}/` },
]

/** Stands in for the bots and sites of the space where none are set: says what would open there. */
const STAND_IN = `https://relay.${DEFAULT_XMPP_DOMAIN}`
/** The chat in which people of the space answer questions. */
export const SUPPORT_CHAT_URL = env.VITE_SUPPORT_CHAT_URL ?? `${STAND_IN}/support`
/** Sells subscriptions to the VPN, and binds a Telegram account to the user's. */
export const VPN_BOT_URL = env.VITE_VPN_BOT_URL ?? `${STAND_IN}/bot`
export const SHOP_BOT_URL = env.VITE_SHOP_BOT_URL ?? `${STAND_IN}/shop`
export const VPN_SITE_URL = env.VITE_VPN_SITE_URL ?? `${STAND_IN}/vpn`
/** Where Telegram sells its own services. */
export const FRAGMENT_URL = env.VITE_FRAGMENT_URL ?? `${STAND_IN}/fragment`
/** Answers what a dollar costs in roubles. */
export const USDT_RATE_URL = env.VITE_USDT_RATE_URL ?? `${STAND_IN}/v2/exchange-rates?currency=USDT`

/** Pictures of the map come from here, once the user agreed: `/{zoom}/{column}/{row}.png`. */
export const MAP_TILE_SERVER = env.VITE_MAP_TILE_SERVER ?? 'https://tile.openstreetmap.org'

/** Where the pages of Yandex Music are. */
export const MUSIC_LINK_HOSTS: readonly string[] = [
  'music.yandex.ru',
  'music.yandex.com',
  'music.yandex.kz',
  'music.yandex.by',
]
/** Leads there too, from shortened links. */
export const MUSIC_SHORT_HOST = 'ya.cc'
