import type { CabinDiagnosticsPeerEntry, PeerKind } from '@/cabins/journal/journalFormat'
import { formatPlayerTime } from '@/media/players/playbackFormats'

export const UNKNOWN = 'Недоступно'

const STATES = new Map([
  ['new', 'Создаётся'],
  ['checking', 'Проверка маршрута'],
  ['connecting', 'Подключение'],
  ['connected', 'Подключено'],
  ['completed', 'Маршрут выбран'],
  ['active', 'На линии'],
  ['disconnected', 'Связь прервана'],
  ['failed', 'Ошибка соединения'],
  ['closed', 'Закрыто'],
  ['stable', 'Согласовано'],
  ['have-local-offer', 'Предложение отправлено'],
  ['have-remote-offer', 'Предложение получено'],
  ['off', 'Выключено'],
  ['on', 'Включено'],
])

export const connectionStateText = (state: string | undefined): string =>
  state ? (STATES.get(state) ?? 'Состояние не распознано') : UNKNOWN

const KINDS: Record<PeerKind, string> = {
  voice: 'Голос · участник',
  'screen-send': 'Демонстрация · зритель',
  'screen-receive': 'Демонстрация · источник',
  'tresic-send': 'TREsic · слушатель',
  'tresic-receive': 'TREsic · источник',
}

export const cabinPeerLabel = ({ kind, id }: Pick<CabinDiagnosticsPeerEntry, 'kind' | 'id'>): string =>
  `${KINDS[kind]} ${/(?<!\d)\d+$/.exec(id)?.[0] ?? '?'}`

/** Since the beginning: minutes and seconds. */
export const elapsedClock = (time: number, start: number | null): string =>
  formatPlayerTime((time - (start ?? time)) / 1000)

export const timeOfDay = (time: number): string => new Date(time).toLocaleTimeString('ru')
