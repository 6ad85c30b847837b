import { xml } from '@xmpp/client-core'
import { expect, test } from 'vitest'
import { messageMedia } from '@/xmpp/receiving/messageMedia'

const oob = (url: string) =>
  xml('message', {}, xml('x', { xmlns: 'jabber:x:oob' }, xml('url', {}, url), xml('desc', {}, 'Кот.png')))
const plain = { encrypted: false, failed: false }

test('a link in the clear shows as what it is', () => {
  const link = 'https://a.test/%D0%BA%D0%BE%D1%82.png'
  expect(messageMedia(xml('message'), { ...plain, text: link })).toMatchObject({
    mediaKind: 'image',
    fileName: 'кот.png',
  })
  expect(messageMedia(oob('https://a.test/x'), { ...plain, text: '' }).fileName).toBe('Кот.png')
  expect(messageMedia(xml('message'), { ...plain, text: 'https://a.test/%ZZ.png' }).fileName).toBe('%ZZ.png')
})

test('a name cannot hide its ending', () => {
  const text = `https://a.test/${encodeURIComponent('фото\u202egpj.apk')}`
  expect(messageMedia(xml('message'), { ...plain, text }).fileName).toBe('фотоgpj.apk')
})

test('nothing but a web address is ever fetched', () => {
  for (const url of ['file://host/share/x.png', '\\\\host\\x.png', 'javascript:1'])
    expect(messageMedia(oob(url), { ...plain, text: url }).mediaUrl).toBeUndefined()
  expect(messageMedia(xml('message'), { ...plain, text: 'Смотри отчёт.pdf' }).mediaKind).toBe('text')
})

test('what stands in the clear beside an encrypted text is not believed', () => {
  const media = messageMedia(oob('https://a.test/x.png'), { encrypted: true, failed: false, text: 'Привет' })
  expect(media).toEqual({ mediaKind: 'text' })
})

test('a descriptor names the kind, unless it is an unknown one', () => {
  const descriptor = { body: 'aesgcm://a.test/1.bin#00', name: 'a.mp4', mime: 'video/mp4', kind: 'videonote' }
  const source = { encrypted: true, failed: false, text: descriptor.body }
  expect(messageMedia(xml('message'), { ...source, descriptor }).mediaKind).toBe('videonote')
  const unknown = { ...descriptor, kind: 'gallery' }
  expect(messageMedia(xml('message'), { ...source, descriptor: unknown }).mediaKind).toBe('video')
})
