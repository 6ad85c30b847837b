import type { AssistantDestination, PlainIntentKind } from '@/assistant/commands/assistantIntent'
import type { ScreenId, SettingsSectionId } from '@/core/screens'

/** Each section's title, and what follows "настройки" in a command, folded. */
const sectionNames: Readonly<Record<SettingsSectionId, readonly [title: string, aliases: string]>> = {
  general: ['Параметры', ', общие, общих, основные'],
  device: ['Телефон', 'телефона, телефон, устройства'],
  look: ['Облик', 'облика, облик, оформления, оформление, внешнего вида, внешний вид, вида, вид'],
  chats: ['Чаты', 'чатов, чаты, переписки'],
  notifications: ['Уведомления', 'уведомлений, уведомления'],
  encryption: ['Шифрование', 'шифрования, шифрование, омемо, omemo'],
  audio: [
    'Звук',
    'звука, звук, аудио, микрофона, микрофон, динамика, динамики, наушников, наушники, вывода звука, вывод звука',
  ],
  video: ['Видео', 'видео, камеры, камера'],
  geo: ['GPS', 'gps, джи пи эс, геолокации, геопозиции, геопозиция'],
  account: ['Учётные записи', 'аккаунта, аккаунтов, учетных записей, учетной записи'],
  advanced: ['Расширенные', 'расширенные, расширенных'],
  logs: ['Логи', 'логов, логи, журнала, журнал'],
}

export const SETTINGS_SECTIONS = Object.keys(sectionNames) as readonly SettingsSectionId[]

export const settingsSectionAliases = SETTINGS_SECTIONS.map((id) => {
  const [title, aliases] = sectionNames[id]
  return { id, title, aliases: aliases.split(', ') }
})

interface DestinationRow {
  destination: AssistantDestination
  title: string
  /** Folded. */
  aliases: readonly string[]
}

const screen = (id: ScreenId, title: string, ...aliases: string[]): DestinationRow => ({
  destination: { kind: 'screen', screen: id },
  title,
  aliases,
})

export const screenDestinations: readonly DestinationRow[] = [
  screen('chats', 'Чаты', 'чаты', 'мессенджер', 'переписку', 'диалоги'),
  screen('rooms', 'Шаттл', 'шаттл', 'шатл', 'каюты', 'голосовые комнаты'),
  screen('passport', 'Паспорт', 'паспорт', 'профиль', 'мой профиль', 'мой паспорт'),
  screen('services', 'Сервисы', 'сервисы', 'все сервисы', 'разделы'),
  screen('vpn', 'VPN', 'vpn', 'впн', 'ви пи эн', 'вэ пэ эн'),
  screen('link', 'Link', 'link', 'линк', 'удаленный доступ'),
  screen('zozazud', 'Zozazud', 'zozazud', 'dodizo', 'заметки'),
  screen('shop', 'Магазин', 'магазин', 'shop', 'шоп'),
  screen('sos', 'SOS', 'sos', 'сос', 'эс о эс'),
  screen('partner', 'Заработать', 'заработать', 'партнер', 'партнерку', 'партнерскую программу', 'партнерский кабинет'),
  { destination: { kind: 'map' }, title: 'Карта', aliases: ['карту', 'семейную карту', 'карту семьи'] },
  {
    destination: { kind: 'favorites' },
    title: 'Избранное',
    aliases: ['избранное', 'сообщения себе', 'чат с собой'],
  },
]

/** `wanted` may be anything that was stored. */
export function findDestination(wanted: { kind?: unknown; screen?: unknown }): DestinationRow | undefined {
  return screenDestinations.find(
    ({ destination }) =>
      destination.kind === wanted.kind && (destination.kind !== 'screen' || destination.screen === wanted.screen),
  )
}

/** Intents without fields, by their folded phrases. */
export const assistantIntents: readonly (readonly [kind: PlainIntentKind, ...phrases: string[]])[] = [
  [
    'focus-status',
    'сколько осталось до перерыва',
    'сколько осталось на таймере фокуса',
    'статус таймера фокуса',
    'статус фокуса',
    'покажи таймер фокуса',
  ],
  [
    'focus-cancel',
    'отмени фокус',
    'останови фокус',
    'отмени таймер фокуса',
    'останови таймер фокуса',
    'выключи таймер фокуса',
    'сбрось таймер фокуса',
  ],
  ['focus-snooze', 'отложи перерыв', 'перерыв через пять минут', 'перерыв через 5 минут'],
  [
    'connection',
    'проверь связь',
    'покажи состояние связи',
    'статус соединения',
    'есть ли связь с сервером',
    'я в сети',
    'состояние соединения',
  ],
  ['time', 'который час', 'сколько времени', 'сколько сейчас времени', 'покажи время'],
  ['date', 'какое сегодня число', 'какой сегодня день', 'какая сегодня дата', 'покажи дату'],
  [
    'guide',
    'что ты умеешь',
    'покажи команды',
    'какие команды ты знаешь',
    'список команд',
    'что можно сказать',
    'команды тре',
  ],
]
