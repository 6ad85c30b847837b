import { errorText } from '@/core/errorText'
import { wait } from '@/core/wait'
import { getPushState, nativeRegistration, registerTokenWithGateway } from '@/settings/push/initPush'
import { checkServerPushSupport, enableServerPush, type PushResult } from '@/settings/push/serverPush'
import { webPushDiagnostics } from '@/settings/push/webPush'

const SETTLE_MS = 1200

async function check(): Promise<string> {
  const supports = await checkServerPushSupport()
  const registration = await registerTokenWithGateway()
  await wait(SETTLE_MS)
  await nativeRegistration() // right after signing in, the phone's own may still be under way
  const state = getPushState()
  const enabling: PushResult = state.token
    ? await enableServerPush()
    : { ok: false, error: 'нет адреса для уведомлений' }
  if (__WEB_SHELL__) return webPushDiagnostics()
  const { serverEnabled, retryInMs, error } = getPushState()
  return [
    `адрес уведомлений: ${state.token ? 'есть' : 'нет'}`,
    `сервер умеет пуш: ${supports === null ? 'не ответил' : supports ? 'да' : 'НЕТ'}`,
    `шлюз: ${state.gatewayJid || 'не определён'}`,
    `адрес отдан шлюзу: ${registration.ok ? 'да' : `нет – ${registration.error ?? '?'}`}`,
    `шлюз подтвердил: ${state.gatewayAck ? 'да' : 'нет'}`,
    `включение: ${enabling.ok ? 'принято сервером' : `отказ – ${enabling.error ?? '?'}`}`,
    `готовность: ${serverEnabled ? 'готово' : 'не подтверждена'}`,
    `повтор регистрации: ${retryInMs === null ? 'не ожидается' : 'автоматически'}`,
    `устройство: ${state.node}`,
    ...(error ? [`ошибка: ${error}`] : []),
  ].join('\n')
}

/** Registers this device for pushes once more, and says how far that got. */
export const pushReport = (): Promise<string> => check().catch((error: unknown) => `не вышло: ${errorText(error)}`)
