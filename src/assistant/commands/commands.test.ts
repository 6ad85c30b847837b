import { describe, expect, test } from 'vitest'
import { commandText, matchWakePhrase } from '@/assistant/commands/input'
import { parseDuration, parseRussianNumber } from '@/assistant/commands/numbers'
import { parseAssistantCommand } from '@/assistant/commands/parseCommand'
import { rankByName } from '@/assistant/commands/rankByName'

const BAD_DURATION = 'Укажите время от секунды до суток. Например, «Таймер на 1 минуту 30 секунд».'
const NO_REMINDER =
  'Напомнить в нужный час или день не могу. Могу поставить таймер, самое большее на сутки: «Напомни через час выключить суп».'
const BAD_FOCUS = 'Укажите от 1 до 180 минут.'
const WHICH_SETTINGS = 'Уточните, какие настройки открыть, например настройки звука.'
const NO_QUERY = 'Добавьте название или несколько слов для поиска.'

const invalid = (text: string) => ({ kind: 'invalid', text })
const timer = (seconds: number, name = '') => ({ kind: 'timer-start', seconds, name })
const settings = (section: string, title: string) => ({
  kind: 'settings',
  title,
  target: { kind: 'settings', section },
})
const screen = (id: string, title: string) => ({
  kind: 'navigate',
  title,
  destination: { kind: 'screen', screen: id },
})
const note = (title: string, body = '') => ({ kind: 'note-create', title, body })
const chat = (query: string, groups = false) => ({ kind: 'chat', query, groups })

test.each<[said: string, intent: object | null]>([
  // Whoever calls it
  ['хэй тэ эр е, который час?', { kind: 'time' }],
  ['тре, пожалуйста, который час', { kind: 'time' }],
  ['Хэй ТРЕ! Пожалуйста, какое сегодня число', { kind: 'date' }],
  ['тре который час', null],
  ['Хэй ТРЕ', null],
  ['пожалуйста.', null],
  [`хэй тре ${'а'.repeat(373)}`, null],
  // Timers
  ['таймер на 5 минут', timer(300)],
  ['таймер «чай» на 5 секунд', timer(5, 'чай')],
  ['поставь таймер «чай на двоих» на 3 минуты', timer(180, 'чай на двоих')],
  ['таймер 10 минут под названием паста', timer(600, 'паста')],
  ['заведите таймер на час с названием «Пирог»', timer(3600, 'Пирог')],
  ['таймер чай на двоих на 3 минуты', invalid(BAD_DURATION)],
  ['таймер на 2 минуты 30 секунд', timer(150)],
  ['таймер на полчаса', timer(1800)],
  ['таймер через пять минут', timer(300)],
  ['таймер выпить таблетки через 2 часа', timer(7200, 'выпить таблетки')],
  ['таймер полить цветы через час', timer(3600, 'полить цветы')],
  ['таймер паста 10 минут', timer(600, 'паста')],
  ['таймер на 2 с половиной часа', timer(9000)],
  ['поставь таймер на 1,5 часа', timer(5400)],
  ['таймер на полторы минуты', timer(90)],
  ['таймер 10мин', timer(600)],
  ['таймер чай 5 минут', timer(300, 'чай')],
  ['таймер полить цветы 10 минут', timer(600, 'полить цветы')],
  ['таймер чай полчаса', timer(1800, 'чай')],
  ['таймер чай пол часа', timer(1800, 'чай')],
  ['таймер помыть пол 10 минут', timer(600, 'помыть пол')],
  ['поставь таймер секунд на 30', timer(30)],
  ['таймер чай минут на двадцать пять', timer(1500, 'чай')],
  ['таймер яйца всмятку двадцать пять секунд', timer(25, 'яйца всмятку')],
  ['таймер двести минут', invalid(BAD_DURATION)],
  ['поставь таймер в 8 часов', invalid(BAD_DURATION)],
  ['таймер таблетки в 8', invalid(BAD_DURATION)],
  ['таймер 2 часа 1 час', invalid(BAD_DURATION)],
  ['таймер на полчаса, пожалуйста', timer(1800)],
  ['напомни через час выключить суп', timer(3600, 'выключить суп')],
  ['напомни мне выпить таблетку через 2 часа 30 минут', timer(9000, 'выпить таблетку')],
  ['разбуди меня через полчаса', timer(1800)],
  ['напомни завтра в 9 выпить таблетку', invalid(NO_REMINDER)],
  ['напомни через 2 дня позвонить врачу', invalid(NO_REMINDER)],
  ['напомни завтра через час после завтрака', invalid(NO_REMINDER)],
  ['напомни через час пятнадцать выключить суп', timer(4500, 'выключить суп')],
  ['напомни через час две таблетки', timer(3600, 'две таблетки')],
  ['напомни через 10 мин. про суп', timer(600, 'про суп')],
  ['через полчаса напомни мне про суп', timer(1800, 'про суп')],
  ['напомни-ка через час про суп', timer(3600, 'про суп')],
  ['разбуди меня в 7 утра', invalid(NO_REMINDER)],
  ['удали таймер чай', { kind: 'timer-cancel', name: 'чай' }],
  ['таймер на 0 минут', invalid(BAD_DURATION)],
  ['таймер на 25 часов', invalid(BAD_DURATION)],
  ['таймер на 2 часа 1 час', invalid(BAD_DURATION)],
  ['таймер фокуса', invalid(BAD_DURATION)],
  [`таймер ${'я'.repeat(61)} на 1 минуту`, invalid('В имени таймера может быть до 60 символов.')],
  ['поставь таймер', { kind: 'timer-list' }],
  ['Список таймеров', { kind: 'timer-list' }],
  ['поставь таймер чай на паузу', { kind: 'timer-pause', name: 'чай' }],
  ['поставь на паузу таймер', { kind: 'timer-pause', name: '' }],
  ['возобнови таймер «Чай»', { kind: 'timer-resume', name: 'Чай' }],
  ['сбрось таймер', { kind: 'timer-cancel', name: '' }],
  ['сколько осталось на таймере паста', { kind: 'timer-status', name: 'паста' }],
  // The focus timer
  ['Фокус', { kind: 'focus', minutes: 25 }],
  ['поставь таймер фокуса', { kind: 'focus', minutes: 25 }],
  ['фокус на сорок пять минут', { kind: 'focus', minutes: 45 }],
  ['включи фокус на 20', { kind: 'focus', minutes: 20 }],
  ['фокус на 200 минут', invalid(BAD_FOCUS)],
  ['фокус 0', invalid(BAD_FOCUS)],
  ['фокус покус', invalid(BAD_FOCUS)],
  ['отмени таймер фокуса', { kind: 'focus-cancel' }],
  ['статус таймера фокуса', { kind: 'focus-status' }],
  ['Отложи перерыв.', { kind: 'focus-snooze' }],
  // Questions
  ['Есть ли связь с сервером?', { kind: 'connection' }],
  ['что ты умеешь', { kind: 'guide' }],
  // Places
  ['Открой настройки', settings('general', 'Параметры')],
  ['открой настройки микрофона', settings('audio', 'Звук')],
  ['открой настройки учётных записей', settings('account', 'Учётные записи')],
  ['перейди в общие настройки', settings('general', 'Параметры')],
  ['покажите расширенные параметры', settings('advanced', 'Расширенные')],
  ['открой настройки чего-нибудь', invalid(WHICH_SETTINGS)],
  ['Открой VPN', screen('vpn', 'VPN')],
  ['перейди на вкладку удалённый доступ', screen('link', 'Link')],
  ['открой карту семьи', { kind: 'navigate', title: 'Карта', destination: { kind: 'map' } }],
  ['открой погоду', null],
  // Finding
  ['найди заметку', invalid(NO_QUERY)],
  ['найди заметку про', invalid(NO_QUERY)],
  ['найди заметку про «Отпуск»', { kind: 'note', query: 'Отпуск' }],
  ['Отыщите чат „Мама“.', chat('Мама')],
  ['найди чат Иван.', chat('Иван.')],
  ['найди группу Семья', chat('Семья', true)],
  ['поищи каюту Кухня', { kind: 'cabin', query: 'Кухня' }],
  // Notes and memory
  ['найди заметку про отпуск, подготовь черновик для Ивана', { kind: 'draft-task', note: 'отпуск', contact: 'Ивана' }],
  [
    'найди в dodizoе заметку отпуск и составь сообщение в чат Маша.',
    { kind: 'draft-task', note: 'отпуск', contact: 'Маша' },
  ],
  ['подготовь черновик из заметки', { kind: 'draft-task', note: '', contact: '' }],
  ['Создай заметку Покупки текст молоко и хлеб', note('Покупки', 'молоко и хлеб')],
  ['создай заметку Покупки, текст молоко и хлеб', note('Покупки', 'молоко и хлеб')],
  ['запиши новую заметку в Dodizoе под названием: «Дела»; текст заметки: раз, два', note('Дела', 'раз, два')],
  ['создай заметку: купить молоко', note('купить молоко')],
  ['удали заметку Покупки', invalid('Сам я заметки не удаляю. Откройте её в Dodizoе и удалите там.')],
  ['новая заметка', note('')],
  ['запомни: код подъезда в заметках', { kind: 'memory', text: 'код подъезда в заметках', showList: false }],
  ['запомните', { kind: 'memory', text: '', showList: false }],
  ['покажи память', { kind: 'memory', text: '', showList: true }],
])('«%s»', (said, intent) => expect(parseAssistantCommand(said)).toEqual(intent))

test.each<[heard: string, command: string | null | undefined]>([
  ['хэй тре', null],
  ['Хей, ТРЕ!', null],
  ['хэйтре', null],
  ['хэй — тэ-эр-е, открой чаты', 'открой чаты'],
  ['хэй тре - фокус', 'Фокус'],
  ['хэй трек', undefined],
  ['хёй тре', undefined],
  ['хэй тре-бот', undefined],
  [`хэй тре ${'а'.repeat(301)}`, undefined],
])('the wake phrase in «%s»', (heard, command) => {
  expect(matchWakePhrase(heard)?.command).toBe(command)
  if (command === null) expect(commandText(heard)).toBe('')
})

describe('numbers', () => {
  test.each([
    ['99999', 99_999],
    ['сто', 100],
    ['сто двадцать пять', 125],
    ['двадцать одна', 21],
    ['Девятнадцать', 19],
    ['ноль', null],
    ['двести', null],
    ['пять двадцать', null],
    ['', null],
  ])('«%s»', (text, value) => expect(parseRussianNumber(text)).toBe(value))

  test.each([
    ['5', 300],
    ['час', 3600],
    ['1 час 30 минут', 5400],
    ['1 час и минуту', 3660],
    ['две минуты и десять секунд', 130],
    ['полчаса', 1800],
    ['пол часа', 1800],
    ['2 с половиной часа', 9000],
    ['два с половиной часа', 9000],
    ['с половиной часа', 0],
    ['час с половиной', 0],
    ['30 секунд 2 минуты', 0],
    ['5 минут чая', 0],
    ['', 0],
  ])('a duration of «%s»', (text, seconds) => expect(parseDuration(text)).toBe(seconds))
})

test('the nearest names come first', () => {
  const rows = ['Сиваш', 'Иван', 'Ива', 'Пётр', 'Ивановы', 'Иваново', 'Иваныч'].map((name) => ({ name }))
  expect(rankByName(rows, ' ива ').map(({ name }) => name)).toEqual(['Ива', 'Иван', 'Ивановы', 'Иваново', 'Иваныч'])
  expect(rankByName(rows, 'петр')).toEqual([{ name: 'Пётр' }])
  expect(rankByName(rows, ' ')).toEqual([])
})
