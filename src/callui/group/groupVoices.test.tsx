import { expect, test, vi } from 'vitest'
import { playVoices } from '@/callui/group/followGroupCall'

test('a member whose connection was made anew is heard with his new voice; whoever left, no more', () => {
  vi.spyOn(HTMLMediaElement.prototype, 'play').mockResolvedValue()
  const peer = (nick: string) => ({ nick, state: 'active' as const, stream: new MediaStream() })
  const heard = () => [...document.querySelectorAll('audio')].map(({ srcObject }) => srcObject)
  const [boris, vera, borisAgain] = [peer('Борис'), peer('Вера'), peer('Борис')]
  playVoices([boris, vera])
  expect(heard()).toEqual([boris.stream, vera.stream])
  playVoices([borisAgain])
  expect(heard()).toEqual([borisAgain.stream])
  playVoices([])
  expect(heard()).toEqual([])
})
