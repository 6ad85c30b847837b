import { act } from 'react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { TrustedAccessGrantPanel } from '@/link/grants/GrantPanel'
import { TrustedAccessConnectForm } from '@/link/grants/TrustedConnectForm'
import { awaitPair } from '@/link/pairing/awaitedPairs'
import { cacheLinkPair } from '@/link/pairing/pairCache'
import { linkPairScope } from '@/link/pairing/pairScope'
import { button, mount } from '@/look/testing/mount'

const ME = 'anna@kavinta.test'
const HERE = '111111111'
const BORIS = { jid: 'boris@kavinta.test', name: 'Борис', blocked: false, computers: ['222222222'] }
const VERA = { jid: 'vera@kavinta.test', name: 'Вера', blocked: true, computers: ['333333333', '444444444'] }
/** She hasn't taken her code yet. */
const CLARA = { jid: 'clara@kavinta.test', name: 'Клара', blocked: false, computers: [] }

let unmount = () => {}
beforeEach(() => {
  vi.useFakeTimers({ now: 1_767_000_000_000 })
  useSession.setState({ jid: ME, conn: 'online' })
  for (const { jid } of [BORIS, VERA])
    cacheLinkPair(linkPairScope(ME, HERE, jid)!, { peerId: '222222222', fingerprint: 'a'.repeat(64) })
  cacheLinkPair(linkPairScope(ME, HERE, CLARA.jid)!, { peerId: '555555555', fingerprint: 'c'.repeat(64) })
  const bounds = { x: 0, y: 0, width: 800, height: 600 }
  const screens = [
    { id: 'window:1', name: 'Окно', displayId: '1' },
    { id: 'screen:1:0', name: ' ', displayId: '1', bounds },
    { id: 'screen:2:0', name: 'Телевизор', displayId: '2' },
  ]
  window.tremzorchat = { platform: 'win32', linkScreens: () => Promise.resolve(screens) }
})
afterEach(() => {
  unmount()
  vi.useRealTimers()
  localStorage.clear()
  delete window.tremzorchat
})

const select = (label: string) =>
  [...document.querySelectorAll('label')].find(({ textContent }) => textContent === label)!.control as HTMLSelectElement
const options = (label: string) => [...select(label).options].map(({ text }) => text)
const choose = (label: string, value: string) =>
  act(() => {
    const field = select(label)
    Object.getOwnPropertyDescriptor(HTMLSelectElement.prototype, 'value')!.set!.call(field, value)
    field.dispatchEvent(new Event('change', { bubbles: true }))
  })
const submit = (name: string) => act(() => button(name)!.form!.requestSubmit())

it('opens a monitor to a linked contact until the time is over', async () => {
  awaitPair({ fingerprint: 'c'.repeat(64) })
  unmount = mount(<TrustedAccessGrantPanel owner={ME} deviceId={HERE} contacts={[BORIS, VERA, CLARA]} />)
  await act(async () => {
    const panel = document.querySelector('details')!
    panel.open = true
    panel.dispatchEvent(new Event('toggle'))
  })
  expect(options('Помощник')).toEqual(['Выберите связанный контакт', `Борис (${BORIS.jid})`])
  expect(options('Монитор')).toEqual(['Выберите монитор', 'Монитор 2', 'Телевизор'])
  choose('Помощник', BORIS.jid)
  choose('Монитор', 'screen:1:0')
  choose('Разрешения', 'control')
  choose('Монитор', 'screen:2:0') // nobody knows where it is
  expect([select('Разрешения').value, select('Разрешения').options[1]!.disabled]).toEqual(['view', true])
  expect(button('Выдать доступ')!.disabled).toBe(true)
  act(() => document.querySelector<HTMLInputElement>('[type="checkbox"]')!.click())
  submit('Выдать доступ')
  expect(document.body.textContent).toContain('Доступ выдан до')
  expect(button('Обновить разрешение')!.disabled).toBe(true)
  expect(button('Отозвать')).toBeDefined()
  act(() => void vi.advanceTimersByTime(3_600_010))
  expect(button('Отозвать')).toBeUndefined()
})

it('asks for the computer only where the owner has several', () => {
  const connect = vi.fn(() => null)
  const form = { contacts: [BORIS, VERA], busy: false, sessionPeer: '', sessionNote: '', onConnect: connect }
  unmount = mount(<TrustedAccessConnectForm flat {...form} />)
  choose('Владелец компьютера', BORIS.jid)
  submit('Подключиться')
  choose('Владелец компьютера', VERA.jid)
  expect(button('Подключиться')!.disabled).toBe(true)
  choose('Компьютер', '444444444')
  submit('Подключиться')
  expect(connect.mock.calls).toEqual([
    [BORIS.jid, ''],
    [VERA.jid, '444444444'],
  ])
})
