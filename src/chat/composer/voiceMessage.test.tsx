import { expect, test, vi } from 'vitest'
import { recordVoiceMessage, runningVoice, showComposer } from '@/chat/composer/voiceMessage'
import { startVoiceRecording } from '@/chat/composer/voiceRecording'
import { accountReset } from '@/core/account/accountReset'
import { useSession } from '@/core/session/sessionStore'

vi.mock('@/chat/composer/voiceRecording')

test('the microphone of a held recording closes with the composer, that of a locked one with the account', async () => {
  const [anna, boris] = ['anna@kavinta.test', 'boris@kavinta.test']
  const discard = vi.fn<() => void>()
  vi.mocked(startVoiceRecording).mockResolvedValue({ finish: () => Promise.resolve(null), discard })
  useSession.getState().setOnline(`${anna}/here`)

  let leave = showComposer()
  await recordVoiceMessage(anna, boris)
  leave()
  expect([runningVoice(), discard.mock.calls.length]).toEqual([undefined, 1])

  leave = showComposer()
  await recordVoiceMessage(anna, boris, { locked: true })
  leave()
  expect([runningVoice()?.chat, discard.mock.calls.length]).toEqual([boris, 1])
  for (const forget of accountReset) forget()
  expect([runningVoice(), discard.mock.calls.length]).toEqual([undefined, 2])
})
