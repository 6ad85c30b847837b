import { afterEach, expect, it } from 'vitest'
import { chatListWidthKey, loadChatListWidth, saveChatListWidth } from '@/chat/list/listWidth'

afterEach(() => localStorage.clear())

const key = chatListWidthKey('Anna@X.y/phone')

it.each([
  [null, 280],
  ['300.4', 300],
  ['176', 176],
  ['100', 280],
  ['9000', 280],
  ['wide', 280],
])('reads the stored width %j as %i', (stored, width) => {
  if (stored !== null) localStorage.setItem(key, stored)
  expect(loadChatListWidth(key)).toBe(width)
})

it('keeps one width for each account', () => {
  saveChatListWidth(key, 320)
  expect(localStorage.getItem('tremzor:chat-list-width:v1:anna%40x.y')).toBe('320')
  expect(loadChatListWidth(chatListWidthKey('boris@x.y'))).toBe(280)
})
