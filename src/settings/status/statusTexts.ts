/*
 * Turns a derived status, an update state or a change between two states into the Russian text for
 * it. The functions keep no state: callers pass both the previous and the next state where a
 * change is described, and null means there is nothing to say. Titles and long explanations follow
 * the same order, in which a known network cause goes before the general state.
 */
import type { UpdateState } from '@/core/platform/bridgeTypes'
import type { ConnectionState } from '@/core/session/sessionState'
import { withoutEnd } from '@/core/withoutEnd'
import { type ConnectionStatus, humanActionText } from '@/settings/status/connectionStatus'
import { clampPercent, type UpdateView } from '@/settings/status/updateView'

const statusTitles: Record<ConnectionStatus['state'], string> = {
  offline: 'Нет соединения',
  connecting: 'Подключаемся',
  human: 'Нужно ваше действие',
  update: 'Есть обновление',
  ok: 'Всё в порядке',
}

type Network = NonNullable<ConnectionStatus['network']>

/**
 * Two causes share a title; the difference between them is told in the long text alone.
 */
const NETWORK_TITLES: Record<Network, string> = {
  'device-offline': 'Устройство без сети',
  'server-unreachable': 'Нет связи с сервером',
  unknown: 'Нет связи с сервером',
  'not-connected': 'Без подключения к пространству',
}

const NETWORK_TEXTS: Record<Network, string> = {
  'device-offline':
    'Устройство сообщает, что сети нет. Проверьте Wi-Fi или мобильную сеть. Переписка на этом устройстве сохранена.',
  'server-unreachable':
    'Соединение с сервером чатов не установлено. Устройство сообщает о подключении к сети, но доступность сервера этим не подтверждается. Причина пока неизвестна. Переподключаемся сами, с паузой.',
  unknown:
    'Соединение с сервером чатов не установлено. Состояние сети устройства определить не удалось. Причина пока неизвестна. Переподключаемся сами, с паузой.',
  'not-connected':
    'Вход в пространство не выполнен. Связь с сервером чатов пока не проверялась. Локальными сервисами можно пользоваться без этого подключения.',
}

/**
 * Rounds down, so 99.9 reads as 99% and 100% isn't shown before the download is complete.
 */
function updatePhaseTitle({ phase, percent }: UpdateView): string {
  if (phase === 'ready') return 'Обновление готово к установке'
  if (phase === 'downloading') return `Скачиваем обновление · ${Math.floor(clampPercent(percent))}%`
  return 'Есть обновление'
}

/**
 * The network cause wins even over "ok": a status of "ok" with "not-connected" gets the title
 * about working without a connection.
 */
export function statusTitle({ state, network, update }: ConnectionStatus): string {
  if (network) return NETWORK_TITLES[network]
  return state === 'update' && update ? updatePhaseTitle(update) : statusTitles[state]
}

export const statusShowsUpdate = ({ state, update }: ConnectionStatus): boolean =>
  update !== null && state !== 'offline'

/** Why the last update didn't come, where nothing is left for the user to do. */
export function updateFailureText(update: UpdateState, readyVer: string | null): string | null {
  // With a downloaded version at hand the error is shown as "ready to install" instead, and an
  // error that needs the user has its own text. An empty readyVer counts as downloaded too, hence
  // the comparison with null.
  if (update.status !== 'error' || readyVer !== null || humanActionText(null, update)) return null
  const reason = withoutEnd(update.message ?? '', '. \n')
  // A message that promises a retry itself doesn't get a second promise appended.
  const next = /повторим сами|докачаем сами/i.test(reason) ? '' : ' Повторим сами.'
  return `Не получилось обновиться: ${reason}.${next}`
}

/**
 * Serves both the explanation of a finished download and the toast for a press during a call.
 */
export const downloadedText = (version: string): string =>
  `Версия ${version} скачана. Ставим только по нажатию и никогда во время звонка.`

function describeUpdate({ phase, version, percent, web }: UpdateView): string {
  // Must come first: a web update has the phase "available" and an empty version, and would
  // otherwise end up in the last sentence with a gap in it.
  if (web) return 'Вышла новая версия страницы. Перезагрузка подхватит её – разговор лучше закончить до этого.'
  if (phase === 'downloading') return `Качаем версию ${version}: ${Math.floor(clampPercent(percent))}%.`
  if (phase === 'ready') return downloadedText(version)
  return `Вышла версия ${version}. Нажмите «Обновить» – остальное произойдёт само.`
}

/** The long explanation. */
export function describeStatus({ state, update, human, network }: ConnectionStatus): string {
  if (network) return NETWORK_TEXTS[network]
  if (state === 'offline')
    return 'Соединение не установлено. Причина пока неизвестна. Переписка на этом устройстве сохранена.'
  if (state === 'connecting')
    return 'Связь с сервером восстанавливается. Обычно это несколько секунд – ничего делать не нужно.'
  if (state === 'human') return human ?? 'Само не починится – нужно действие человека.'
  if (state === 'update') return update ? describeUpdate(update) : ''
  return 'Связь есть, обновлений нет.'
}

interface Line {
  conn: ConnectionState
  down: boolean
}

/** What the journal says about a change of the connection. */
export function connectionChangeNote(
  previous: Line & { everOnline: boolean },
  next: Line & { error: string | null },
): string | null {
  // Goes before the comparison of `conn`, because a connection can count as down while `conn`
  // stays the same. If both change at once, this is the one line written.
  if (next.down && !previous.down) return 'Связь пропала'
  if (next.conn === previous.conn) return null
  if (next.conn === 'online') return previous.everOnline ? 'Связь вернулась' : 'Вошли в сеть'
  if (next.conn === 'reconnecting') return 'Переподключаемся'
  // An error without a text falls through and gives null.
  if (next.conn === 'error' && next.error) return `Ошибка связи: ${next.error}`
  // Before the first login, going offline is no event for the journal.
  return next.conn === 'offline' && previous.everOnline ? 'Отключились от сервера' : null
}

/** What it says about a change of the update; nothing when the state before said the same. */
export function updateChangeNote(previous: UpdateState, next: UpdateState): string | null {
  const same = previous.status === next.status
  switch (next.status) {
    case 'none':
      return same ? null : 'Проверили обновления: новой версии нет'
    case 'available':
      // The version counts as well: "available" 0.6.60 followed by "available" 0.6.61 gives a
      // second line, a repeat of 0.6.60 doesn't.
      return same && previous.version === next.version ? null : `Есть новая версия ${next.version ?? ''}`
    case 'downloading':
      // Progress reports repeat this status with a new percentage; one line covers them all.
      return same ? null : `Качаем версию ${next.version ?? ''}`
    case 'ready':
      return same ? null : `Версия ${next.version ?? ''} скачана`
    case 'error':
      // A different message is a new failure, even without another status in between.
      return same && previous.message === next.message ? null : `Обновление: ${next.message ?? ''}`
    default:
      return null
  }
}
