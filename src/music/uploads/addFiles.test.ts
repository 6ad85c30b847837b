import { expect, test } from 'vitest'
import { audioMimeForName, fileNameOf } from '@/music/uploads/addFiles'

test.each([
  ['https://a.test/x/%D0%9F%D0%B5%D1%81%D0%BD%D1%8F.ogg?token=1', 'Песня.ogg', 'audio/ogg'],
  ['https://a.test/100%.mp3', '100%.mp3', 'audio/mpeg'],
  ['https://a.test/', 'track.mp3', 'audio/mpeg'],
])('the sound at %s is called %s', (url, name, type) => {
  expect(fileNameOf(url)).toBe(name)
  expect(audioMimeForName(name)).toBe(type)
})
