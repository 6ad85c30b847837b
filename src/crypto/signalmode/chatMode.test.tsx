import { expect, onTestFinished, test, vi } from 'vitest'
import { takeHeldItem } from '@/core/storedItem'
import { setSignalChatMode, signalChatMode } from '@/crypto/signalmode/chatMode'

test('with a full storage a chat is encrypted as was chosen, also after a crash', () => {
  const pair = ['anna@kavinta.test', 'boris@kavinta.test'] as const
  const full = vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
    throw new Error('full')
  })
  onTestFinished(() => full.mockRestore())
  takeHeldItem(`tremzor.signal-chat.mode.${JSON.stringify(pair)}`, 'signal')
  expect(signalChatMode(...pair)).toBe('signal')
  setSignalChatMode(...pair, 'omemo')
  expect(signalChatMode(...pair)).toBe('omemo')
})
