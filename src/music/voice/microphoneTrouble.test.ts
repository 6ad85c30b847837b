import { afterEach, expect, test, vi } from 'vitest'
import { captureMicrophone } from '@/cabinmedia/microphone/openMicrophone'
import { listenerNotice } from '@/music/voice/microphoneTrouble'

afterEach(() => void vi.unstubAllGlobals())

test.each([
  ['NotAllowedError', 'Без микрофона: вы слушаете. Разрешить – в настройках'],
  ['NotFoundError', 'Без микрофона: вы слушаете. Разрешить – в настройках'],
  ['NotReadableError', 'Без микрофона: вы слушаете. Разрешить – в настройках'],
  ['OverconstrainedError', 'Вы слушаете. Выберите доступный микрофон в настройках каюты'],
  ['AbortError', undefined],
])('whoever has no microphone to use can listen: %s', async (name, notice) => {
  const getUserMedia = () => Promise.reject(new DOMException('', name))
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia } })
  const error: unknown = await captureMicrophone('music-1@groups.test').catch((failure: unknown) => failure)
  expect(listenerNotice(error)).toBe(notice)
})

test('whoever refuses the phone its microphone can listen too', async () => {
  const CallAudio = { requestCallPermissions: () => Promise.resolve({ granted: false }) }
  vi.stubGlobal('window', { tremzorNative: { platform: 'android', plugins: { CallAudio } } })
  const error: unknown = await captureMicrophone('music-1@groups.test').catch((failure: unknown) => failure)
  expect(listenerNotice(error)).toBe('Без микрофона: вы слушаете. Разрешить – в настройках')
})
