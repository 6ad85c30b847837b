import { expect, it } from 'vitest'
import {
  parseSshServiceState,
  parseTailscaleState,
  parseTunnelStates,
  tunnelStartFault,
} from '@/link/tunnels/serviceStates'
import { pickTailscaleLoginUrl } from '@/link/tunnels/tailscaleLogin'

const LOGIN = 'https://login.tailscale.com/a/1b2C3'

it.each([
  [`To authenticate, visit: "${LOGIN}?next=https://x.example/#y"`, LOGIN],
  [LOGIN.toUpperCase().replace('/A/1B2C3', '/a/1b2C3'), LOGIN],
  [`${LOGIN}.`, null],
  [`${LOGIN}/more`, null],
  ['https://login.tailscale.com.evil.example/a/1', null],
  ['https://login.tailscale.com/admin', null],
  [' '.repeat(8000) + LOGIN, null],
])('the login page in %j', (text, url) => {
  expect(pickTailscaleLoginUrl(text)).toBe(url)
})

it.each([
  ['STATE=Running', '', 'running'],
  ['STATE=StopPending', '', 'stopped'],
  ['STATE=', 'Access Is Denied', 'denied'],
  ['', 'Не удаётся найти службу sshd', 'missing'],
  ['state=Running', 7, 'unavailable'],
])('SSH: %j %j is %s', (text, error, state) => {
  expect(parseSshServiceState(text, error)).toBe(state)
})

it.each([
  [{ BackendState: 'Running', AuthURL: LOGIN }, 'running', null],
  [{ BackendState: 'NEEDSLOGIN', AuthURL: ` ${LOGIN}` }, 'login', LOGIN],
  [{ BackendState: 'NeedsLogin', AuthURL: 'https://evil.example/a/1' }, 'login', null],
  [{ BackendState: 'NoState' }, 'starting', null],
  [{ BackendState: 'x', Health: [1, 'Tailscale is Starting'] }, 'starting', null],
  [{ BackendState: 'x' }, 'unavailable', null],
])('Tailscale: %j is %s', (status, state, loginUrl) => {
  expect(parseTailscaleState(true, `# Health\n${JSON.stringify(status)}\n`, '')).toEqual({ state, loginUrl })
})

it('Tailscale without a record', () => {
  expect(parseTailscaleState(true, '', 'dial: Connection Refused').state).toBe('stopped')
  expect(parseTailscaleState(true, '}{', LOGIN)).toEqual({ state: 'login', loginUrl: LOGIN })
  expect(parseTailscaleState(false, '{"BackendState":"Running"}', '').state).toBe('missing')
})

it('offers a start only where one can help, and only on a Windows computer', () => {
  const stopped = { sshText: 'STATE=Stopped', tsFound: true, tsText: '{"BackendState":"Stopped"}' }
  expect(parseTunnelStates({ platform: 'win32', ...stopped })).toMatchObject({
    sshCanStart: true,
    tailscaleCanStart: true,
  })
  for (const answer of [{ platform: 'linux', ...stopped }, null, 'win32'])
    expect(parseTunnelStates(answer)).toMatchObject({
      sshNote: 'SSH включается с компьютера.',
      sshCanStart: false,
      tailscaleCanStart: false,
    })
})

it.each([
  ['ssh', '', '', 1, 'Служба SSH не запустилась.'],
  ['tailscale', '', 'missing\n', 0, 'Tailscale на компьютере не найден.'],
  ['tailscale', '', 'Отказано в доступе', 1, 'Запуск Tailscale не прошёл: нужны права администратора.'],
  ['ssh', 'STATE=error', '', null, 'Служба SSH не запустилась.'],
  ['tailscale', LOGIN, 'access is denied', 1, null],
  ['ssh', 'STATE=Running', '', 0, null],
] as const)('a start of %s that says %j %j %j', (service, text, error, code, fault) => {
  expect(tunnelStartFault(service, text, error, code)).toBe(fault)
})
