import { renderToStaticMarkup } from 'react-dom/server'
import { afterEach, beforeEach, describe, expect, it, test, vi } from 'vitest'
import { openContactCard, parseContactCard } from '@/chat/text/contactCard'
import { linkifyText } from '@/chat/text/linkify'
import { isSmallTextLink } from '@/chat/text/smallTextLink'
import { rememberUnreadAnchor, takeUnreadAnchor } from '@/chat/text/unreadAnchors'
import { focusWindowForInput, installWindowsInputFocus } from '@/chat/text/windowInputFocus'
import type { ChatMessage } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'

const link = (address: string) => `<a href="${address}" target="_blank" rel="noopener noreferrer">${address}</a>`

test.each([
  ['Смотри (https://a.test/x?y=1).', `Смотри (${link('https://a.test/x?y=1')}).`],
  ['"HTTP://A.test/x" и https://b.test,', `&quot;${link('HTTP://A.test/x')}&quot; и ${link('https://b.test')},`],
  ['без адреса', 'без адреса'],
  [
    'https://kavinta.test@evil.example и https:///a:b@evil.example',
    'https://kavinta.test@evil.example и https:///a:b@evil.example',
  ],
  ['https://a.test/@anna', link('https://a.test/@anna')],
  ['javascript:alert(1) ftp://x', 'javascript:alert(1) ftp://x'],
])('links in "%s"', (text, html) => {
  expect(renderToStaticMarkup(linkifyText(text))).toBe(html)
})

// Patterns that go back over what they read would need minutes for these.
test('a text made to keep the patterns busy does not freeze the window', () => {
  expect(linkifyText(`http://a${'.'.repeat(500_000)}b`)).toHaveLength(3)
  expect(parseContactCard(`xmpp:a@b.test${'\n'.repeat(500_000)}`)).toEqual({ jid: 'a@b.test', name: undefined })
})

test.each<[Partial<ChatMessage>, boolean]>([
  [{ mime: 'text/plain' }, true],
  [{ mime: 'application/octet-stream', fileSize: 0 }, true],
  [{}, true],
  [{ mime: 'text/plain', fileSize: 2048 }, false],
  [{ mime: 'image/png' }, false],
  [{ mediaKind: 'image' }, false],
  [{ mediaUrl: 'aesgcm://a.test/x#00' }, false],
])('a small text link: %j → %s', (fields, answer) => {
  const message = { mediaKind: 'file', mediaUrl: 'https://a.test/notes', body: '', ...fields } as ChatMessage
  expect(isSmallTextLink(message)).toBe(answer)
})

test('an unread count is remembered once, and 0 forgets none', () => {
  rememberUnreadAnchor('Anna@a.test/phone', 3)
  rememberUnreadAnchor('anna@a.test', 0)
  expect([takeUnreadAnchor('anna@a.test'), takeUnreadAnchor('anna@a.test')]).toEqual([3, 0])
})

describe('contact card', () => {
  it.each([
    ['📇 Контакт: Илья П.\nxmpp:Ilya@A.test', { jid: 'ilya@a.test', name: 'Илья П.' }],
    ['Контакт: Илья\nxmpp:ilya@a.test', { jid: 'ilya@a.test', name: 'Илья' }],
    ['Контакт:\nxmpp:ilya@a.test', { jid: 'ilya@a.test', name: undefined }],
    ['xmpp:ilya@a.test', { jid: 'ilya@a.test', name: undefined }],
    ['Мой контакт: xmpp:ilya@a.t', undefined],
  ])('%s', (text, card) => expect(parseContactCard(text)).toEqual(card))

  it('opens the chat under the address and the name of the card, until he is a contact', () => {
    const before = useSession.getState()
    useSession.setState({ jid: 'me@a.test', contacts: [] })
    openContactCard('ilya@a.test', 'Илья')
    const { activeJid, contacts } = useSession.getState()
    expect(activeJid).toBe('ilya@a.test')
    expect(contacts[0]).toMatchObject({ jid: 'ilya@a.test', name: 'ilya@a.test · Илья', lastPreview: '📇 Илья' })
    openContactCard('ilya@a.test', 'Ева')
    expect(useSession.getState().contacts[0]!.name).toBe('ilya@a.test · Илья')
    useSession.getState().setContacts([{ jid: 'ilya@a.test', name: 'Илья П.', subscription: 'none' }])
    expect(useSession.getState().contacts[0]!.name).toBe('Илья П.')
    useSession.getState().removeChatLocal('ilya@a.test') // he stays a contact
    openContactCard('ilya@a.test', 'Ева')
    expect(useSession.getState().contacts[0]!.name).toBe('Илья П.')
    useSession.setState(before, true)
  })
})

describe('keyboard focus of the Windows window', () => {
  const windowFocusInput = vi.fn<() => Promise<void>>(() => Promise.reject(new Error('gone')))
  let uninstall = () => {}

  beforeEach(() => {
    windowFocusInput.mockClear()
    window.tremzorchat = { platform: 'win32', windowFocusInput }
    document.body.innerHTML =
      '<input><input type=checkbox><input disabled><textarea></textarea><textarea readonly></textarea><p></p>'
    uninstall = installWindowsInputFocus()
  })
  afterEach(() => {
    uninstall()
    delete window.tremzorchat
    document.body.innerHTML = ''
  })

  /** As the browser would send it for the user. */
  function byUser(event: Event): Event {
    Object.defineProperty(event, 'isTrusted', { value: true })
    return event
  }

  it('is asked for wherever a text can be typed', () => {
    const asked = [...document.body.children].map((element) => {
      windowFocusInput.mockClear()
      element.dispatchEvent(byUser(new FocusEvent('focusin', { bubbles: true })))
      return windowFocusInput.mock.calls.length
    })
    expect(asked).toEqual([1, 0, 0, 1, 0, 0])
  })

  it('is not asked for by other buttons, by scripts or elsewhere', () => {
    const field = document.querySelector('input')!
    field.dispatchEvent(byUser(new PointerEvent('pointerdown', { bubbles: true, button: 2 })))
    field.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, button: 0 }))
    window.tremzorchat = { platform: 'linux', windowFocusInput }
    focusWindowForInput()
    expect(windowFocusInput).not.toHaveBeenCalled()
  })

  it('is installed once, and anew after its end', () => {
    expect(installWindowsInputFocus()).toBe(uninstall)
    uninstall()
    document.querySelector('input')!.dispatchEvent(byUser(new FocusEvent('focusin', { bubbles: true })))
    expect(windowFocusInput).not.toHaveBeenCalled()
    uninstall = installWindowsInputFocus()
    document.querySelector('input')!.dispatchEvent(byUser(new FocusEvent('focusin', { bubbles: true })))
    expect(windowFocusInput).toHaveBeenCalledOnce()
  })
})
