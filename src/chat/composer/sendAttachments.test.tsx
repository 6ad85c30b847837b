import { afterEach, describe, expect, test } from 'vitest'
import { addComposerFiles } from '@/chat/composer/addFiles'
import { nameBlobFile, pastedFiles } from '@/chat/composer/pickedFiles'
import { addressed, sendTogether } from '@/chat/composer/sendAttachments'
import {
  clearPendingAttachments,
  formatFileSize,
  getPendingAttachments,
  makePendingAttachment,
} from '@/chat/drafts/pendingAttachments'
import { useSession } from '@/core/session/sessionStore'
import { filesTo, useFileOutbox } from '@/media/outbox/fileOutbox'

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'

afterEach(() => {
  clearPendingAttachments()
  useFileOutbox.setState({ files: [] })
  useSession.getState().reset()
})

test('the files of one send go pictures first, and other files say what they are; the first brings the quote', async () => {
  useSession.getState().setOnline(anna)
  const pick = (name: string, type: string) =>
    addressed({ owner: anna, chat: boris }, makePendingAttachment(new File([name], name, { type }), name))
  const picked = [pick('1', 'a/b'), pick('2', 'image/svg+xml'), pick('3', 'video/mp4'), pick('IMG_4.HEIC', '')]
  await sendTogether(picked, { id: 'm1', body: 'Покажи', from: boris })
  expect(filesTo(boris).map(({ name, mediaKind, replyTo }) => [name, mediaKind, replyTo?.id])).toEqual([
    ['2', undefined, 'm1'],
    ['IMG_4.HEIC', undefined, undefined],
    ['1', 'file', undefined],
    ['3', undefined, undefined],
  ])
})

describe('picked files', () => {
  const sized = (name: string, size: number) => Object.defineProperty(new File([], name), 'size', { value: size })
  const GB = 1024 ** 3
  const room = 'club@groups.kavinta.test'

  test.each([
    { chat: boris, sizes: { a: 1, b: 0.3 * GB, c: GB }, kept: ['a'], direct: 'b' },
    { chat: room, sizes: { a: 1, b: GB }, kept: ['a', 'b'], direct: undefined },
    { chat: room, sizes: { a: 1, b: 1.6 * GB }, kept: [], direct: undefined },
    { chat: boris, sizes: { a: 1, b: 21 * GB }, kept: [], direct: undefined },
    { chat: boris, sizes: { empty: 0, b: 1 }, kept: ['b'], direct: undefined },
  ])('go where they fit: $sizes to $chat', ({ chat, sizes, kept, direct }) => {
    useSession.getState().setOnline(anna)
    addComposerFiles(
      chat,
      Object.entries(sizes).map(([name, size]) => sized(name, size)),
    )
    expect(getPendingAttachments(chat).map(({ name }) => name)).toEqual(kept)
    expect(filesTo(chat).find(({ offered }) => offered)?.name).toBe(direct)
  })

  test.each([
    ['a picture', { 'text/html': '<img src="…">' }, 1],
    ['cells of a table', { 'text/html': '<table>…</table>', 'text/plain': 'Молоко\t89' }, 0],
    ['a file that comes with its name', { 'text/plain': 'снимок.png' }, 1],
  ])('are pasted, and %s leads to what was meant', (_what, texts: Record<string, string>, count) => {
    const item = { kind: 'file', getAsFile: () => new File(['a'], 'image.png', { type: 'image/png' }) }
    const data = {
      types: [...Object.keys(texts), 'Files'],
      getData: (type: string) => texts[type] ?? '',
      items: [item],
    }
    expect(pastedFiles(data as unknown as DataTransfer)).toHaveLength(count)
  })

  test('without a name get one that fits their type', () => {
    expect(nameBlobFile(new Blob([], { type: 'image/png' }), 'paste-1.tmp').name).toBe('paste-1.png')
    expect(nameBlobFile(new Blob([], { type: 'audio/mp4' }), 'paste-1').name).toBe('paste-1.ogg')
    expect(nameBlobFile(new Blob([]), 'paste-1')).toMatchObject({
      name: 'paste-1.bin',
      type: 'application/octet-stream',
    })
  })
})

test.each([
  [1023, '1023 Б'],
  [1536, '1.5 КБ'],
  [1024 ** 3 * 1.5, '1.50 ГБ'],
])('%i bytes read as %s', (bytes, text) => expect(formatFileSize(bytes)).toBe(text))
