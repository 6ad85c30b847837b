import { expect, test } from 'vitest'
import { setChatDraft } from '@/chat/drafts/chatDrafts'
import { addPendingAttachments, makePendingAttachment } from '@/chat/drafts/pendingAttachments'
import { draftLine } from '@/chat/list/draftLine'
import { useSession } from '@/core/session/sessionStore'
import { enqueueFileOutbox, useFileOutbox } from '@/media/outbox/fileOutbox'

test('photos that were picked and not sent are a draft, those from before a restart too', () => {
  const [owner, to] = ['anna@a.test', 'boris@a.test']
  useSession.getState().setOnline(`${owner}/phone`)
  const line = () => draftLine(to, useFileOutbox.getState().files)
  const photo = new File(['1'], '1.jpg', { type: 'image/jpeg' })
  const waiting = { owner, to, file: photo, name: photo.name, mime: photo.type, held: true }
  enqueueFileOutbox({ ...waiting, messageId: 'refused' }, 'Файл больше лимита')
  expect(line()).toBe('')
  enqueueFileOutbox({ ...waiting, messageId: 'picked', pickedAt: 1 }, '')
  addPendingAttachments(to, [makePendingAttachment(photo, photo.name)])
  expect(line()).toBe('🖼 2 фото')
  addPendingAttachments(to, [makePendingAttachment(new File(['1'], 'план.pdf'), 'план.pdf')])
  expect(line()).toBe('📎 3 файла')
  setChatDraft(to, 'Смотри')
  expect(line()).toBe('Смотри')
})
