import type { AssistantIntent } from '@/assistant/commands/assistantIntent'
import { assistantIntents, screenDestinations, settingsSectionAliases } from '@/assistant/commands/commandTables'
import { foldRussian } from '@/assistant/commands/foldRussian'
import { commandText } from '@/assistant/commands/input'
import { FOCUS_DEFAULT_MINUTES, FOCUS_MAX_MINUTES, FOCUS_MIN_MINUTES } from '@/assistant/commands/limits'
import { stripQuotes } from '@/assistant/commands/spokenForms'
import { parseTimerCommand } from '@/assistant/commands/timerCommands'

type Reader = (command: string, folded: string) => AssistantIntent | null

const readFixed: Reader = (_command, folded) => {
  const [kind] = assistantIntents.find(([, ...phrases]) => phrases.includes(folded)) ?? []
  return kind ? { kind } : null
}

const readMemory: Reader = (command) => {
  if (/^(?:покажи|открой)(?:те)? память$/iu.test(command)) return { kind: 'memory', text: '', showList: true }
  const remember = /^запомни(?:те)?(?:[ ,:]+(.*))?$/iu.exec(command)
  return remember && { kind: 'memory', text: remember[1]?.trim() ?? '', showList: false }
}

const DRAFT =
  /^(?:найди|отыщи|поищи)(?:те)? (?:в (?:dodizoе|zozazud) )?заметку(?: про)? (.+?)(?: *, *| и )(?:подготовь|составь)(?:те)? (?:черновик|сообщение) (?:для|в чат) (.+)$/iu
const BARE_DRAFT = /^(?:подготовь|составь)(?:те)? (?:черновик|сообщение)(?: из заметки)?$/iu

const readDraft: Reader = (command) => {
  if (BARE_DRAFT.test(command)) return { kind: 'draft-task', note: '', contact: '' }
  const [, note, contact] = DRAFT.exec(command) ?? []
  return note && contact ? { kind: 'draft-task', note: note.trim(), contact: contact.replace(/[ .!?…]+$/u, '') } : null
}

const NEW_NOTE =
  /^(?:(?:создай|сделай|запиши|надиктуй)(?:те)? (?:новую )?заметку|новая заметка)(?: в dodizoе)?(?:[: ]+(.*))?$/iu

const readNewNote: Reader = (command) => {
  const note = NEW_NOTE.exec(command)
  if (!note) return null
  const named = (note[1] ?? '').replace(/^(?:под названием|с названием|название)(?:[: ]+|$)/iu, '')
  const [, title = named, body = ''] = /^(.*?)(?:[,;.] *| +)текст(?: заметки)?[: ]+(.*)$/iu.exec(named) ?? []
  return { kind: 'note-create', title: stripQuotes(title).trim(), body: body.trim() }
}

const readOldNote: Reader = (_command, folded) =>
  /^(?:удали|убери|сотри)(?:те)? заметку(?: |$)/u.test(folded)
    ? { kind: 'invalid', text: 'Сам я заметки не удаляю. Откройте её в Dodizoе и удалите там.' }
    : null

const SETTINGS =
  /^(?:(?:открой|покажи)(?:те)?|перейди(?:те)? в) (?:(?:настройки|параметры)(?: (.*))?|(общие|расширенные) (?:настройки|параметры))$/u

const readSettings: Reader = (_command, folded) => {
  const asked = SETTINGS.exec(folded)
  if (!asked) return null
  const words = asked[1] ?? asked[2] ?? ''
  const row = settingsSectionAliases.find(({ aliases }) => aliases.includes(words))
  return row
    ? { kind: 'settings', title: row.title, target: { kind: 'settings', section: row.id } }
    : { kind: 'invalid', text: 'Уточните, какие настройки открыть, например настройки звука.' }
}

const OPEN = /^(?:(?:открой|покажи)(?:те)?|перейди(?:те)? (?:в|на)) (?:раздел |вкладку )?(.+)$/u

const readNavigation: Reader = (_command, folded) => {
  const name = OPEN.exec(folded)?.[1]
  const row = name && screenDestinations.find(({ aliases }) => aliases.includes(name))
  return row ? { kind: 'navigate', title: row.title, destination: row.destination } : null
}

const readFind: Reader = (command) => {
  const [, kind, wanted = ''] = /^найди (заметку|каюту|чат|диалог|группу)(?: (.*))?$/iu.exec(command) ?? []
  if (!kind) return null
  const query = stripQuotes(wanted.replace(/^про(?: +|$)/iu, '')).trim()
  if (!query) return { kind: 'invalid', text: 'Добавьте название или несколько слов для поиска.' }
  const thing = foldRussian(kind)
  if (thing === 'заметку') return { kind: 'note', query }
  return thing === 'каюту' ? { kind: 'cabin', query } : { kind: 'chat', query, groups: thing === 'группу' }
}

const readFocus: Reader = (command) => {
  if (!/^фокус(?: |$)/iu.test(command)) return null
  const timed = /^фокус(?:(?: на)? ([0-9]{1,3})(?: мин(?:ут[ауы]?)?\.?)?)?$/iu.exec(command)
  const minutes = timed ? Number(timed[1] ?? FOCUS_DEFAULT_MINUTES) : 0
  return minutes >= FOCUS_MIN_MINUTES && minutes <= FOCUS_MAX_MINUTES
    ? { kind: 'focus', minutes }
    : { kind: 'invalid', text: 'Укажите от 1 до 180 минут.' }
}

/** The first that knows the command decides: a find that also asks for a draft is a draft. */
const readers: readonly Reader[] = [
  parseTimerCommand,
  readFixed,
  readMemory,
  readDraft,
  readNewNote,
  readOldNote,
  readSettings,
  readNavigation,
  readFind,
  readFocus,
]

/** Reads what was typed or recognised; null when it is no command. */
export function parseAssistantCommand(text: string): AssistantIntent | null {
  const command = commandText(text)
  if (!command) return null
  const folded = foldRussian(command)
  for (const read of readers) {
    const intent = read(command, folded)
    if (intent) return intent
  }
  return null
}
