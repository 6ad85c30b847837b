import { expect, test } from 'vitest'
import { backTarget, bottomBarTab } from '@/shell/main/screens'
import { servicesList } from '@/shell/services/catalog'

test.each([
  ['chats', undefined, 'chats'],
  ['passport', 'chats', 'passport'],
  ['services', 'chats', 'services'],
  ['vpn', 'services', 'services'],
  ['rooms', 'passport', 'rooms'],
] as const)('from %s a back step leads to %s; its tab is %s', (screen, back, tab) => {
  expect(backTarget(screen, 'passport')).toBe(back)
  expect(bottomBarTab(screen)).toBe(tab)
})

test('the VPN comes first and says what the relay adds; the partner programme has its own card', () => {
  expect(servicesList().map(({ id }) => id)).toEqual(['vpn', 'link', 'zozazud', 'shop', 'sos', 'rooms', 'map'])
  expect(servicesList(true)[0]?.lead).toBe('Подписка, сроки и линии – ваш VPN из бота.')
})
