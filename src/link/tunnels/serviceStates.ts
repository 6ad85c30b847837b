import { isRecord, parseJson, recordOf } from '@/core/json'
import { pickTailscaleLoginUrl } from '@/link/tunnels/tailscaleLogin'

/** What the outputs of the computer's own tools say of its SSH service and of Tailscale. */

export const SSH_STATE_NOTES = {
  running: 'SSH уже включён. Настройки входа остаются как есть.',
  stopped: 'Служба SSH выключена. Кнопка её запускает.',
  missing: 'Службы SSH на компьютере нет. Её ставят в компонентах Windows, кнопка только запускает уже поставленную.',
  denied: 'Запуск SSH не прошёл: нужны права администратора.',
  unavailable: 'Состояние SSH сейчас не прочитать.',
}
export const TAILSCALE_STATE_NOTES = {
  running: 'Tailscale уже работает.',
  stopped: 'Tailscale установлен и выключен.',
  missing: 'Tailscale на компьютере не найден.',
  login: 'Нужен вход в Tailscale. Страницу открывает кнопка «Открыть вход».',
  starting: 'Tailscale запускается.',
  unavailable: 'Состояние Tailscale сейчас не прочитать.',
}
export type TunnelService = 'ssh' | 'tailscale'
type SshState = keyof typeof SSH_STATE_NOTES
type TailscaleState = keyof typeof TAILSCALE_STATE_NOTES

export interface TunnelView {
  ssh: SshState
  tailscale: TailscaleState
  loginUrl: string | null
  sshNote: string
  tailscaleNote: string
  sshCanStart: boolean
  tailscaleCanStart: boolean
}

const MAX_OUTPUT = 64_000
const DENIED = /access is denied|отказано в доступе/i
const NO_SERVICE = /cannot find any service|не уда[её]тся найти службу/i
const TAILSCALE_DOWN = /failed to connect|service is not running|connection refused/i

const output = (value: unknown): string => (typeof value === 'string' ? value.slice(0, MAX_OUTPUT) : '')
const joined = (text: unknown, error: unknown): string => `${output(text)}\n${output(error)}`

export function parseSshServiceState(text: unknown, error: unknown): SshState {
  const all = joined(text, error)
  const word = /STATE=([A-Za-z]*)/.exec(all)?.[1] ?? ''
  if (['Running', 'StartPending'].includes(word)) return 'running'
  if (['Stopped', 'StopPending', 'Paused', 'PausePending', 'ContinuePending'].includes(word)) return 'stopped'
  if (NO_SERVICE.test(all)) return 'missing'
  return DENIED.test(all) ? 'denied' : 'unavailable'
}

/** Other lines may stand around the record. */
function readRecord(text: string): Record<string, unknown> | undefined {
  const value = parseJson(text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1))
  return isRecord(value) ? value : undefined
}

function healthText(health: unknown): string {
  if (typeof health === 'string') return health
  return Array.isArray(health) ? health.filter((line) => typeof line === 'string').join(' ') : ''
}

export function parseTailscaleState(
  found: boolean,
  text: unknown,
  error: unknown,
): { state: TailscaleState; loginUrl: string | null } {
  if (!found) return { state: 'missing', loginUrl: null }
  const all = joined(text, error)
  const named = pickTailscaleLoginUrl(all)
  const record = readRecord(output(text))
  if (!record) {
    if (TAILSCALE_DOWN.test(all)) return { state: 'stopped', loginUrl: null }
    return { state: named ? 'login' : 'unavailable', loginUrl: named }
  }
  const { AuthURL, BackendState, Health } = record
  const loginUrl = (typeof AuthURL === 'string' && pickTailscaleLoginUrl(AuthURL.trim())) || named
  const backend = typeof BackendState === 'string' ? BackendState.toLowerCase() : ''
  if (backend === 'running' || backend === 'stopped') return { state: backend, loginUrl: null }
  if (backend === 'starting') return { state: 'starting', loginUrl }
  if (loginUrl || backend === 'needslogin' || backend === 'needsmachineauth') return { state: 'login', loginUrl }
  const isStarting = backend === 'nostate' || /starting/i.test(healthText(Health))
  return { state: isStarting ? 'starting' : 'unavailable', loginUrl: null }
}

export function parseTunnelStates(answer: unknown): TunnelView {
  const report = recordOf(answer)
  if (report.platform !== 'win32')
    return {
      ssh: 'unavailable',
      tailscale: 'unavailable',
      loginUrl: null,
      sshNote: 'SSH включается с компьютера.',
      tailscaleNote: 'Tailscale включается с компьютера.',
      sshCanStart: false,
      tailscaleCanStart: false,
    }
  const ssh = parseSshServiceState(report.sshText, report.sshError)
  const { state, loginUrl } = parseTailscaleState(report.tsFound === true, report.tsText, report.tsError)
  return {
    ssh,
    tailscale: state,
    loginUrl,
    sshNote: SSH_STATE_NOTES[ssh],
    tailscaleNote: TAILSCALE_STATE_NOTES[state],
    sshCanStart: ssh === 'stopped' || ssh === 'denied',
    tailscaleCanStart: state === 'stopped' || state === 'login' || state === 'starting',
  }
}

/** While the computer doesn't say. */
export const UNREAD_TUNNELS: TunnelView = parseTunnelStates({ platform: 'win32', tsFound: true })

/** What went wrong at a start, for the user. A page to log in at is no failure. */
export function tunnelStartFault(service: TunnelService, text: unknown, error: unknown, code: unknown): string | null {
  const all = joined(text, error)
  const ssh = service === 'ssh'
  if (pickTailscaleLoginUrl(all)) return null
  if (DENIED.test(all)) return `Запуск ${ssh ? 'SSH' : 'Tailscale'} не прошёл: нужны права администратора.`
  if (ssh && NO_SERVICE.test(all)) return 'Служба SSH на компьютере не установлена.'
  if (!ssh && output(error).trim() === 'missing') return TAILSCALE_STATE_NOTES.missing
  const failed = output(text).includes('STATE=error') || (code !== null && code !== undefined && code !== 0)
  if (!failed) return null
  return ssh ? 'Служба SSH не запустилась.' : 'Tailscale не запустился.'
}
