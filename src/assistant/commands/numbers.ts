import { lowerCaseRu } from '@/assistant/commands/foldRussian'

const words = (text: string, from: number, step = 1) =>
  text.split(' ').map((word, index) => [word, from + index * step] as const)

const russianUnitWords = new Map([
  ...words('один два три четыре пять шесть семь восемь девять', 1),
  ['одна', 1] as const,
  ['одну', 1] as const,
  ['две', 2] as const,
])
const russianTeenWords = new Map(
  words(
    'десять одиннадцать двенадцать тринадцать четырнадцать пятнадцать шестнадцать семнадцать восемнадцать девятнадцать',
    10,
  ),
)
const russianTensWords = new Map(
  words('двадцать тридцать сорок пятьдесят шестьдесят семьдесят восемьдесят девяносто', 20, 10),
)

/** Digits up to 99999, or words from "один" to "сто девяносто девять". */
export function parseRussianNumber(text: string): number | null {
  if (/^[0-9]{1,5}$/.test(text)) return Number(text)
  const parts = lowerCaseRu(text).split(' ')
  const hundred = parts[0] === 'сто' ? 100 : 0
  if (hundred) parts.shift()
  const [first, second, more] = parts
  if (first === undefined) return hundred || null
  if (more !== undefined) return null
  const tens = russianTensWords.get(first)
  if (second === undefined) {
    const value = russianTeenWords.get(first) ?? tens ?? russianUnitWords.get(first)
    return value === undefined ? null : hundred + value
  }
  const unit = russianUnitWords.get(second)
  return tens === undefined || unit === undefined ? null : hundred + tens + unit
}

const UNIT = /(?<=^| )(?:(ч|час(?:а|ов)?)|(мин(?:ут[ауы]?)?)|с(?:ек(?:унд[ауы]?)?)?)(?= |$)/giu

/** What people say for half of something, and "10мин" without a space. */
const SPOKEN: readonly [said: RegExp, plain: string][] = [
  [/(?<=^| )пол ?часа(?= |$)/giu, '30 минут'],
  [/(?<=^| )пол ?минуты(?= |$)/giu, '30 секунд'],
  [/(?<=^| )полтор[аы](?= )/giu, '1,5'],
  [/ с половиной(?= )/giu, ',5'],
  [/(?<=[0-9])(?=\p{L})/gu, ' '],
]

function timesOf(count: string): number | null {
  if (/^[0-9]{1,3}[.,][0-9]{1,2}$/.test(count)) return Number(count.replace(',', '.'))
  const whole = parseRussianNumber(count.replace(/,5$/, ''))
  return whole !== null && count.endsWith(',5') ? whole + 0.5 : whole
}

/** Whole seconds of "1 час 30 минут"; a number alone means minutes. 0 when it is no duration. */
export function parseDuration(said: string): number {
  if (/^[0-9]{1,5}$/.test(said)) return Number(said) * 60
  const text = SPOKEN.reduce((plain, [form, meant]) => plain.replace(form, meant), said)
  let total = 0
  let end = 0
  let smallest = Infinity
  for (const found of text.matchAll(UNIT)) {
    const unit = found[1] ? 3600 : found[2] ? 60 : 1
    if (unit >= smallest) return 0
    let count = text.slice(end, found.index).trim()
    if (end > 0) count = count.replace(/^и(?: |$)/iu, '')
    const times = count ? timesOf(count) : 1
    if (times === null) return 0
    total += times * unit
    smallest = unit
    end = found.index + found[0].length
  }
  return end === text.length ? Math.round(total) : 0
}
