import { foldRussian, lowerCaseRu } from '@/assistant/commands/foldRussian'
import { COMMAND_MAX_CHARS, FOCUS_MAX_MINUTES } from '@/assistant/commands/limits'
import { parseRussianNumber } from '@/assistant/commands/numbers'

/* Brings the many ways of saying a thing to the one form that the parser reads. Texts are normalised already. */

const quotePairs = [
  ['«', '»'],
  ['„', '“'],
  ['“', '”'],
  ['"', '"'],
] as const

/** The inside of a text that stands in quotation marks as a whole. */
export function unquoted(text: string): string | null {
  const quoted = quotePairs.some(([open, close]) => text.length > 1 && text.startsWith(open) && text.endsWith(close))
  return quoted ? text.slice(1, -1) : null
}

/** Removes one mark at each end, whether or not they belong together. */
export const stripQuotes = (text: string): string => text.trim().replace(/^[«"]/u, '').replace(/[»"]$/u, '')

/** What people say for a section, and the word that the parser knows. */
const settingsSpokenAliases = [
  ['звука', 'звук, звука, звуки, аудио, микрофон, микрофона, динамик, динамика, динамики, наушники, вывод звука'],
  ['уведомлений', 'уведомления, уведомлений'],
  ['облика', 'облик, облика, вид, вида, оформление, оформления, внешний вид'],
  ['шифрования', 'шифрование, шифрования'],
  ['', ', общие, общих'],
].map(([canonical, spoken]) => ({ canonical: canonical!, spoken: spoken!.split(', ') }))

const CALLED = /^тре(?: *[,.:!?;…–—-]+ *| +(?=пожалуйста(?:[,.:!?;…–— -]|$)))/iu
const POLITE = /^пожалуйста(?: *[,.:!?;…–—-]+ *| +)/iu
const SETTINGS = /^(?:открой|покажи)(?:те)? (?:настройки|параметры)(?: (.*))?$/iu
const FOCUS = /^(?:(?:поставь|запусти|включи)(?:те)? (?:фокус|таймер фокуса)|фокус)(?: (.*))?$/iu

/** The canonical form of one command; empty for none. */
export function normalizeSpokenCommand(text: string): string {
  const said = text.replace(CALLED, '').replace(POLITE, '')
  if (said.length > COMMAND_MAX_CHARS || /^пожалуйста[ .!?…]*$/iu.test(said)) return ''
  const find = normalizeFindCommand(said)
  if (find !== null) return find
  const bare = said.replace(/(?:[ ,]+пожалуйста)?[ .!?…]*$/iu, '')
  const settings = SETTINGS.exec(bare)
  if (settings) return settingsCommand(settings[1] ?? '')
  const focus = FOCUS.exec(bare)
  return focus ? focusCommand(focus[1]) : bare
}

function settingsCommand(words: string): string {
  const known = settingsSpokenAliases.find(({ spoken }) => spoken.includes(lowerCaseRu(words)))
  return `Открой настройки ${known?.canonical ?? words}`.trimEnd()
}

function focusCommand(words = ''): string {
  if (!words) return 'Фокус'
  const number = words.replace(/^на +/iu, '').replace(/ +мин(?:ут[ауы]?)?$/iu, '')
  const minutes = parseRussianNumber(number)
  return minutes && minutes <= FOCUS_MAX_MINUTES ? `Фокус на ${minutes} минут` : `Фокус ${words}`
}

const FIND = /^(?:найди|отыщи|поищи)(?:те)? (заметку|каюту|чат|диалог|группу)(?: (.*))?$/iu

/** Null when the text doesn't ask to find anything. Only marks behind a quoted name go: others may belong to it. */
function normalizeFindCommand(text: string): string | null {
  const [, kind, wanted = ''] = FIND.exec(text) ?? []
  if (!kind) return null
  const about = /^про +/iu.exec(wanted)?.[0] ?? ''
  const target = wanted.slice(about.length)
  const inside = unquoted(target.replace(/[ .!?…]+$/u, ''))
  return `Найди ${foldRussian(kind)} ${about}${inside === null ? target : `«${inside}»`}`.trimEnd()
}
