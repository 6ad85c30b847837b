import { type Random, seededRandom } from '@/core/testing/seededRandom'

/** The same few inputs every time, or many new ones under `npm run fuzz`. */
export const fuzz = {
  random: (): Random => seededRandom(Number(process.env.FUZZ_SEED ?? 1)),
  times: Number(process.env.FUZZ_TIMES ?? 1),
}

const awkwardTexts = [
  ['', ' ', '0', '-1', '1e999', 'NaN', '99999999999999999999', 'true', '__proto__', 'constructor', 'toString'],
  ['/', '@', '|', 'a@b/c/d', '%zz', '%', '"]', 'AAAA', '====', 'aesgcm://', 'javascript:0', 'file://host/x'],
  ['9999-99-99T00:00:00Z', '+275760-09-13T00:00:00Z', '0001-01-01T00:00:00Z', '😀'.repeat(50), 'x'.repeat(20_000)],
].flat()
const awkwardValues: unknown[] = [null, true, 0, -1, 0.5, 1e308, [], [null], [[]], {}, { a: null }, { toString: 0 }]

/** A text that is nearly right, or not at all. */
const damagedText = (text: string, random: Random): string =>
  random.pick([
    () => random.pick(awkwardTexts),
    () => random.pick(awkwardTexts),
    () => text.slice(0, random.between(0, text.length)),
    () => text + random.pick(awkwardTexts),
  ])()

/** A copy in which about that share of the values, at any depth, is wrong or gone. */
export function damagedValue(value: unknown, share: number, random: Random): unknown {
  if (random.next() < share) {
    if (typeof value === 'string' && random.next() < 0.6) return damagedText(value, random)
    return random.pick([undefined, random.pick(awkwardTexts), random.pick(awkwardValues), random.pick(awkwardValues)])
  }
  if (Array.isArray(value)) return value.map((item) => damagedValue(item, share, random))
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, damagedValue(item, share, random)]))
}

/** The same for a stored text, which may hold a record. */
export function damagedRecord(text: string, share: number, random: Random): string {
  if (!/^[[{]/.test(text) || random.next() < 0.1) return damagedText(text, random)
  return JSON.stringify(damagedValue(JSON.parse(text), share, random)) ?? ''
}

const escaped = (text: string) => text.replaceAll('&', '&amp;').replaceAll('"', '&quot;').replaceAll('<', '&lt;')
const anyText = (random: Random) => escaped(random.pick(awkwardTexts))

/** What can be wrong with a stanza that is still well-formed: a pattern, and what one of its matches turns into. */
const wounds: [RegExp, (found: string[], random: Random) => string][] = [
  [/ (?!xmlns:)([\w-]+)='[^']*'/g, ([, name], random) => ` ${name}="${anyText(random)}"`],
  [/ (?!xmlns:)[\w-]+='[^']*'/g, () => ''],
  [/>[^<]+</g, (_, random) => `>${anyText(random)}<`],
  [/<[\w-]+( [^>]*)?\/>|<([\w-]+)( [^>]*)?>[^<]*<\/\2>/g, ([whole], random) => whole!.repeat(random.pick([0, 2, 40]))],
]

/** One change inside a stanza as the server wrote it. Its own tag stays, so that it still finds its handler. */
export function damagedStanza(stanza: string, random: Random): string {
  const [pattern, change] = random.pick(wounds)
  const inside = stanza.indexOf('>')
  const places = [...stanza.matchAll(pattern)].filter(({ index }) => index >= inside)
  if (places.length === 0) return stanza
  const found = random.pick(places)
  return stanza.slice(0, found.index) + change([...found], random) + stanza.slice(found.index + found[0].length)
}
