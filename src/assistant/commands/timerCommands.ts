import type { AssistantIntent } from '@/assistant/commands/assistantIntent'
import { lowerCaseRu } from '@/assistant/commands/foldRussian'
import { TIMER_MAX_SECONDS, TIMER_NAME_MAX } from '@/assistant/commands/limits'
import { parseDuration, parseRussianNumber } from '@/assistant/commands/numbers'
import { unquoted } from '@/assistant/commands/spokenForms'

function unquoteTimerName(text: string): string {
  const name = text.trim()
  return unquoted(name)?.trim() ?? name
}

const LIST = /^(?:таймеры|(?:покажи|открой|список) таймеры|список таймеров)$/iu
const PUT_ON_PAUSE = /^поставь таймер(?: (.*?))? на паузу$/iu
const CHANGE =
  /^(?:(приостанови|поставь на паузу)|(продолжи|возобнови)|отмени|останови|выключи|сбрось|удали|убери) таймер(?: (.*))?$/iu
const STATUS = /^(?:сколько осталось на таймере|статус таймера|покажи таймер)(?: (.*))?$/iu
const START = /^(?:(?:поставь|запусти|заведи|установи|включи)(?:те)? )?таймер(?: (.*))?$/iu

const REMIND = /^(?:напомни(?:ть)?|разбуди|поставь будильник)(?:те)?(?:-ка)?(?: мне| меня)?[ ,:]+(.+)$/iu
const REMIND_LATER = /^(через .+?) (?:напомни|разбуди)(?:те)?(?:-ка)?(?: мне| меня)?(?:[ ,:]+(.+))?$/iu

/** The focus timer is another one. */
const isFocus = (name = '') => lowerCaseRu(name) === 'фокуса'

/** Reads a canonical command; null when it isn't about named timers. */
export function parseTimerCommand(text: string): AssistantIntent | null {
  if (LIST.test(text)) return { kind: 'timer-list' }
  const paused = PUT_ON_PAUSE.exec(text)
  if (paused) return { kind: 'timer-pause', name: unquoteTimerName(paused[1] ?? '') }
  const [change, pause, resume, changed] = CHANGE.exec(text) ?? []
  if (change && !isFocus(changed)) {
    const kind = pause ? 'timer-pause' : resume ? 'timer-resume' : 'timer-cancel'
    return { kind, name: unquoteTimerName(changed ?? '') }
  }
  const [, when, later = ''] = REMIND_LATER.exec(text) ?? []
  const reminder = when ? `${when} ${later}`.trim() : REMIND.exec(text)?.[1]
  if (reminder) return remindCommand(reminder)
  const status = STATUS.exec(text)
  if (status && !isFocus(status[1])) return { kind: 'timer-status', name: unquoteTimerName(status[1] ?? '') }
  const start = START.exec(text)
  if (!start) return null
  const rest = start[1]?.trim()
  return rest ? startCommand(rest) : { kind: 'timer-list' }
}

/** "сто пятьсот минут" is a slip, and no name. */
const NUMERAL = /[0-9]|(?:^| )(?:ноль|сто|двести|триста|четыреста|\p{L}+ьсот|тысяч\p{L}*)(?= |$)/iu

/** "в 8 часов" is a time of the day, which no timer knows. */
const TIME_OF_DAY = /(?:^| )(?:в|к|до|с|после)$/iu

/** "чай 5 минут": the name ends where the number begins. */
function nameBefore(rest: string): { name: string; duration: string } | undefined {
  const words = rest.split(' ')
  const from = words.findIndex(
    (word, at) =>
      /^(?:[0-9]|пол ?(?:час|минут|тор[аы]))/iu.test(`${word} ${words[at + 1]}`) || parseRussianNumber(word) !== null,
  )
  const [name, duration] = [words.slice(0, from).join(' '), words.slice(from).join(' ')]
  const isName = from > 0 && !NUMERAL.test(name) && !TIME_OF_DAY.test(name)
  return isName && parseDuration(duration) > 0 ? { name, duration } : undefined
}

/** "минут на 5" */
const ABOUT = /^(?:(.+) )?(секунд|минут|час(?:ов|а)) на ([^ ]+(?: [^ ]+)?)$/iu

/** "чай на 5 минут" or "через", "чай 5 минут", "на 5 минут" or "5 минут под названием чай". */
function splitStart(rest: string): { name: string; duration: string } {
  if (!/^(?:на|через)(?: |$)/iu.test(rest)) {
    const named = /^(«.*?»|".*?") (?:на|через) (.*)$/iu.exec(rest) ?? /^(.*?) (?:на|через) (.*)$/iu.exec(rest)
    const about = ABOUT.exec(rest)
    if (about) return { name: about[1] ?? '', duration: `${about[3]} ${about[2]}` }
    if (named) return { name: named[1]!, duration: named[2]! }
  }
  const duration = rest.replace(/^(?:на|через)(?: |$)/iu, '')
  const called = /^(.+?) (?:с названием|под названием|назови) (.+)$/iu.exec(duration)
  if (called) return { name: called[2]!, duration: called[1]! }
  return (duration === rest && nameBefore(rest)) || { name: '', duration }
}

function startCommand(rest: string): AssistantIntent {
  const part = splitStart(rest)
  const seconds = parseDuration(part.duration)
  const name = unquoteTimerName(part.name)
  if (seconds < 1 || seconds > TIMER_MAX_SECONDS)
    return {
      kind: 'invalid',
      text: 'Укажите время от секунды до суток. Например, «Таймер на 1 минуту 30 секунд».',
    }
  if (name.length > TIMER_NAME_MAX)
    return { kind: 'invalid', text: `В имени таймера может быть до ${TIMER_NAME_MAX} символов.` }
  return { kind: 'timer-start', seconds, name }
}

/** No timer runs for days. */
const DAYS = /^(?:дн(?:я|ей)|день|сут(?:ки|ок)|недел|месяц|год|лет(?: |$))/iu
const ANOTHER_DAY = /^(?:после)?завтра(?: |$)|^в[ов]? (?:понедельник|вторник|сред|четверг|пятниц|суббот|воскресенье)/iu

/** "час пятнадцать" are 75 minutes, but in "час две таблетки" the hour ends before the number. */
function plainDuration(said: string): string | undefined {
  if (parseDuration(said) > 0) return said
  const withMinutes = `${said} минут`
  return (parseDuration(withMinutes) / 60) % 60 >= 10 ? withMinutes : undefined
}

/** "через час выключить суп" or "выключить суп через час" is a timer; for a day or an hour of the clock there is none. */
function remindCommand(rest: string): AssistantIntent {
  const [, before = '', after = ''] = /^(?:(.+) )?через (.+)$/iu.exec(rest) ?? []
  const words = after.replace(/(?<=(?:^|[ 0-9])(?:ч|мин|сек))\./giu, '').split(' ')
  const durations = words.map((_word, at) => plainDuration(words.slice(0, at + 1).join(' ')))
  const last = durations.findLastIndex(Boolean)
  const more = words.slice(last + 1).join(' ')
  if (last < 0 || DAYS.test(more) || ANOTHER_DAY.test(before))
    return {
      kind: 'invalid',
      text: 'Напомнить в нужный час или день не могу. Могу поставить таймер, самое большее на сутки: «Напомни через час выключить суп».',
    }
  const name = `${before} ${more}`.trim()
  return startCommand(`${name && `«${name}» `}на ${durations[last]}`)
}
