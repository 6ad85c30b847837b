import { isChat, isRoom } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'
import { omemo } from '@/crypto/manager/managerState'
import { isReady } from '@/crypto/manager/readiness'
import { SELF_CHECK_MARKS, type SelfCheckRow } from '@/settings/check/checkRow'
import { checkPush } from '@/settings/check/pushCheck'
import { getSessionBindStats } from '@/settings/check/sessionBinds'
import { checkTurnRelay } from '@/settings/check/turnCheck'
import { KEYS_NEED_USER } from '@/xmpp/client/keysElsewhere'

const LINK_STATES: Partial<Record<string, string>> = {
  connecting: 'подключение к серверу',
  reconnecting: 'восстановление связи с сервером',
}

function checkServerLink(): SelfCheckRow[] {
  const { conn } = useSession.getState()
  const online = conn === 'online'
  const name = 'Связь с сервером'
  if (online) return [{ name, level: 'ok', detail: 'на связи' }, checkResumption(online)]
  const noNetwork = navigator.onLine === false
  return [
    {
      name,
      level: conn in LINK_STATES ? 'warn' : 'bad',
      detail: noNetwork ? 'устройство сообщает об отсутствии сети' : (LINK_STATES[conn] ?? 'соединения с сервером нет'),
      advice: noNetwork
        ? 'Проверьте подключение устройства к сети.'
        : 'Дождитесь подключения. Доступность остальных сайтов здесь не проверяется.',
    },
    checkResumption(online),
  ]
}

function checkResumption(online: boolean): SelfCheckRow {
  const name = 'Возобновление сессии'
  const { enabled, connects, resumed, freshBinds } = getSessionBindStats()
  if (connects === 0) return { name, level: 'skip', detail: 'ещё не подключались' }
  if (!online)
    return {
      name,
      level: 'skip',
      detail: `сейчас нет связи; подъёмов ${connects}, возобновлено ${resumed}, полных входов ${freshBinds}`,
      advice: 'Текущую сессию проверим после подключения.',
    }
  if (!enabled)
    return {
      name,
      level: 'warn',
      detail: 'возобновление текущей сессии не подтверждено',
      advice: 'Повторите проверку после следующего подключения.',
    }
  return {
    name,
    level: 'ok',
    detail: `подъёмов ${connects}, из них возобновлено ${resumed}, полных входов ${freshBinds}`,
    ...(connects > 1 &&
      resumed === 0 && {
        advice: 'Возобновлений пока не отмечено; причины полных входов здесь не определяются.',
      }),
  }
}

function checkEncryption(): SelfCheckRow {
  const name = 'Шифрование'
  try {
    if (isReady()) return { name, level: 'ok', detail: `готово, устройство ${omemo.deviceId ?? '?'}` }
    const { error } = useSession.getState()
    const advice = KEYS_NEED_USER.includes(error) ? error! : 'Дождитесь готовности шифрования после подключения.'
    return { name, level: 'warn', detail: 'не готово', advice }
  } catch {
    return { name, level: 'warn', detail: 'состояние недоступно' }
  }
}

function checkGroups(): SelfCheckRow {
  const name = 'Группы'
  const { conn, contacts } = useSession.getState()
  const groups = contacts.filter((contact) => isRoom(contact) && isChat(contact))
  if (groups.length === 0) return { name, level: 'skip', detail: 'групп нет' }
  if (conn !== 'online')
    return {
      name,
      level: 'skip',
      detail: `групп ${groups.length}; участие проверим после подключения`,
      advice: 'Без связи текущее участие в группах неизвестно.',
    }
  const joined = groups.filter(({ mucJoined }) => mucJoined).length
  const detail = `в группах ${joined} из ${groups.length}`
  if (joined === groups.length) return { name, level: 'ok', detail }
  const advice = 'Ожидаем входа в остальные группы. Если состояние не меняется, повторите проверку связи.'
  return { name, level: 'warn', detail, advice }
}

async function checkMediaDevices(): Promise<SelfCheckRow> {
  const name = 'Микрофон и камера'
  const list = (navigator as Partial<Navigator>).mediaDevices
  if (typeof list?.enumerateDevices !== 'function')
    return { name, level: 'bad', detail: 'браузер не даёт доступ к устройствам' }
  try {
    const devices = await list.enumerateDevices()
    const microphones = devices.filter(({ kind }) => kind === 'audioinput')
    const cameras = devices.filter(({ kind }) => kind === 'videoinput')
    if (microphones.length === 0)
      return {
        name,
        level: 'bad',
        detail: 'микрофон не найден',
        advice: 'Разрешите доступ к микрофону в настройках системы или браузера.',
      }
    const counts = `микрофонов ${microphones.length}, камер ${cameras.length}`
    if (microphones.some(({ label }) => label)) return { name, level: 'ok', detail: counts }
    return {
      name,
      level: 'warn',
      detail: `${counts} (доступ ещё не давали)`,
      advice: 'Названия скрыты, пока не разрешён доступ. Начните звонок – система спросит.',
    }
  } catch {
    return { name, level: 'warn', detail: 'проверка устройств недоступна' }
  }
}

/** What exactly is wrong with the connection: seven rows, always. Takes up to eight seconds; never fails. */
export async function runSelfCheck(): Promise<SelfCheckRow[]> {
  const atOnce = [...checkServerLink(), checkEncryption(), checkGroups()]
  return [...atOnce, ...(await Promise.all([checkMediaDevices(), checkTurnRelay(), checkPush()]))]
}

export const formatSelfCheck = (rows: readonly SelfCheckRow[]): string =>
  [
    'Проверка связи Tremzor',
    `Платформа: ${document.documentElement.dataset.platform ?? '?'}`,
    `Время: ${new Date().toISOString()}`,
    '',
    ...rows.flatMap(({ name, level, detail, advice }) => [
      `${SELF_CHECK_MARKS[level]} ${name}: ${detail}`,
      ...(advice ? [`     → ${advice}`] : []),
    ]),
  ].join('\n')
