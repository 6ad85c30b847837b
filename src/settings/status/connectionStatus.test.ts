import { expect, test } from 'vitest'
import type { UpdateState } from '@/core/platform/bridgeTypes'
import { deriveConnectionStatus, type StatusFields } from '@/settings/status/connectionStatus'
import { describeStatus, statusTitle, updateFailureText } from '@/settings/status/statusTexts'
import { ALLOW_INSTALL, mergeUpdateState, nextReadyVersion, readUpdateState } from '@/settings/status/updateView'
import { KEYS_ELSEWHERE, KEYS_FAILED } from '@/xmpp/client/keysElsewhere'

const quiet: StatusFields = {
  netDown: false,
  conn: 'online',
  sessionError: null,
  update: { status: 'idle' },
  readyVer: null,
  webUpdate: false,
  deviceOnline: true,
  connectionExpected: true,
}
const refused = 'Неверный логин или пароль'
const ready: UpdateState = { status: 'ready', version: '2' }

test.each<[string, Partial<StatusFields>, string, string]>([
  ['all is well', {}, 'ok', 'Всё в порядке'],
  [
    'refused credentials',
    { conn: 'error', sessionError: refused, deviceOnline: false },
    'human',
    'Нужно ваше действие',
  ],
  ['no network beats an update', { deviceOnline: false, update: ready }, 'offline', 'Устройство без сети'],
  ['a server out of reach', { netDown: true, conn: 'reconnecting' }, 'offline', 'Нет связи с сервером'],
  ['a short break', { conn: 'reconnecting' }, 'connecting', 'Подключаемся'],
  ['a guest', { conn: 'idle', connectionExpected: false }, 'ok', 'Без подключения к пространству'],
  ['his update', { conn: 'idle', connectionExpected: false, update: ready }, 'update', 'Обновление готово к установке'],
  [
    'an old refusal after signing out',
    { conn: 'offline', connectionExpected: false, sessionError: refused },
    'ok',
    'Без подключения к пространству',
  ],
  ['keys in another tab', { sessionError: KEYS_ELSEWHERE }, 'human', 'Нужно ваше действие'],
  ['keys that are tried again', { sessionError: KEYS_FAILED }, 'ok', 'Всё в порядке'],
  ['a closed line', { sessionError: 'Сервер закрыл соединение. Подключаемся повторно.' }, 'ok', 'Всё в порядке'],
  [
    'a phone that must allow it',
    { update: { status: 'error', message: ALLOW_INSTALL } },
    'human',
    'Нужно ваше действие',
  ],
])('%s', (_, fields, state, title) => {
  const status = deriveConnectionStatus({ ...quiet, ...fields })
  expect([status.state, statusTitle(status)]).toEqual([state, title])
})

test('keys in another tab are named as they are', () => {
  expect(describeStatus(deriveConnectionStatus({ ...quiet, sessionError: KEYS_ELSEWHERE }))).toBe(KEYS_ELSEWHERE)
})

test('a download that is there outlives a failure and a check', () => {
  const failed: UpdateState = { status: 'error', message: 'нет места. ' }
  expect(mergeUpdateState(ready, { status: 'checking' })).toBe(ready)
  expect(mergeUpdateState({ status: 'available' }, { status: 'checking' }).status).toBe('checking')
  expect(nextReadyVersion('2', failed)).toBe('2')
  const { update } = deriveConnectionStatus({ ...quiet, update: failed, readyVer: '2' })
  expect(update).toEqual({ phase: 'ready', version: '2', percent: 100, web: false })
  expect(updateFailureText(failed, '2')).toBeNull()
  expect(updateFailureText(failed, null)).toBe('Не получилось обновиться: нет места. Повторим сами.')
  const tellsNext = { status: 'error', message: 'Сервер молчит. Повторим сами через 1 мин' } as const
  expect(updateFailureText(tellsNext, null)).toBe(`Не получилось обновиться: ${tellsNext.message}.`)
})

test('a shell may report anything', () => {
  for (const odd of [null, 'ready', [], { status: 'exploded' }]) expect(readUpdateState(odd)).toBeNull()
  expect(readUpdateState({ status: 'downloading', percent: '40', version: 7 })).toMatchObject({
    percent: 0,
    version: undefined,
  })
})
