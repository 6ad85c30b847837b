import { act } from 'react'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { Composer } from '@/chat/composer/Composer'
import { isPlainChatMode, setPlainChatMode } from '@/chat/composer/plainChatMode'
import { takeReply } from '@/chat/composer/sendComposed'
import { runningVoice, useVoice } from '@/chat/composer/voiceMessage'
import { clearAllChatDrafts, getChatDraft } from '@/chat/drafts/chatDrafts'
import {
  addPendingAttachments,
  clearPendingAttachments,
  getPendingAttachments,
  makePendingAttachment,
} from '@/chat/drafts/pendingAttachments'
import { replyDraftStore } from '@/chat/drafts/replyDraft'
import { announce, type AssistantDraftRequest } from '@/core/appBus'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { useSession } from '@/core/session/sessionStore'
import { mount, press, send } from '@/look/testing/mount'
import { sendFiles, useFileOutbox } from '@/media/outbox/fileOutbox'
import type { XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'
import { attachments, encryption, isPlainChatMode as plainModeSlot, signalMode } from '@/xmpp/ports'

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'

const undo: (() => void)[] = []
const open = (to = boris) => undo.push(mount(<Composer to={to} />))
beforeEach(() => {
  localStorage.clear()
  clearAllChatDrafts()
  useSession.getState().setOnline(anna)
})
afterEach(() => {
  for (const stop of undo.splice(0).reverse()) stop()
  document.body.replaceChildren()
  useSession.getState().reset()
})

const field = () => document.querySelector('textarea')!
function type(text: string): void {
  Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')!.set!.call(field(), text)
  send(field(), new Event('input', { bubbles: true }))
  field().focus()
}
const settled = () => act(() => new Promise((resolve) => setTimeout(resolve)))

test('a text that could not leave comes back before what was typed meanwhile, and is no draft on the disk', async () => {
  let refuse = (_why: Error) => {}
  undo.push(
    signalMode.chatCryptoMode.connect(() => 'signal-chat'),
    signalMode.sendText.connect(() => new Promise((_, reject) => (refuse = reject))),
  )
  setPlainChatMode(anna, boris, true)
  open()
  expect(isPlainChatMode(anna, boris)).toBe(false) // the chat has an encryption of its own now
  type('Первое')
  press('Enter', { shiftKey: true })
  expect(field().value).toBe('Первое')
  press('Enter')
  expect(field().value).toBe('')
  type('второе')
  refuse(new Error('Очередь закрыта'))
  await settled()
  expect(field().value).toBe('Первое\nвторое')
  expect(document.body.textContent).toContain('Не удалось отправить: Очередь закрыта')
  expect(getChatDraft(boris)).toBe('')
})

function letUploadsLast(): void {
  undo.push(
    encryption.canEncrypt.connect(() => true),
    attachments.prepareUpload.connect((file) =>
      Promise.resolve({ uploadBlob: file, uploadName: '', uploadMime: '', finish: (url) => url }),
    ),
    attachments.upload.connect((_file, _name, _mime, onProgress) => {
      onProgress(40)
      return new Promise(() => {})
    }),
  )
  setXmpp({ on() {}, removeListener() {} } as unknown as XmppClient)
  undo.push(() => setXmpp(null))
}

test('a voice message that has company stands there at once', () => {
  letUploadsLast()
  open()
  const say = (messageId: string) => {
    const file = new File([messageId], messageId)
    const spoken = { owner: anna, to: boris, file, name: messageId, mime: 'audio/webm', spoken: true, messageId }
    act(() => void sendFiles([spoken]))
    return document.querySelectorAll('.attachment').length
  }
  expect([say('one'), say('two')]).toEqual([0, 2])
  useFileOutbox.setState({ files: [] })
})

test('while a film is uploaded the next file has its chat with the press, and only its own chat shows how far it is', async () => {
  letUploadsLast()
  const [film, next] = ['film', 'next'].map((name) => makePendingAttachment(new File([name], name), name))
  open()
  act(() => addPendingAttachments(boris, [film!]))
  field().focus()
  press('Enter')
  await settled()
  expect(document.querySelector('[role=progressbar]')?.getAttribute('aria-valuenow')).toBe('40')
  act(() => addPendingAttachments(boris, [next!]))
  type('Уже грузится')
  press('Enter')
  expect(field().value).toBe('')
  expect(Object.values(useSession.getState().messages).flat()).toMatchObject([{ body: 'Уже грузится' }])
  expect(getPendingAttachments(boris)).toEqual([])
  expect(document.querySelector('.attachments')?.textContent).toContain('next')
  act(() => addPendingAttachments(boris, [next!]))
  undo.pop()!()
  open('clara@kavinta.test')
  expect(document.querySelector('[role=progressbar]')).toBeNull()
  expect(document.querySelector('.attachments')).toBeNull()
  undo.pop()!()
  open()
  expect(document.querySelectorAll('.attachment')).toHaveLength(3) // one goes, one waits, one was only picked
  act(clearPendingAttachments)
  useFileOutbox.setState({ files: [] })
})

test("the assistant's text goes into an empty field only", () => {
  open()
  const ask = (fields: Partial<AssistantDraftRequest> = {}) => {
    const request: AssistantDraftRequest = { jid: boris, owner: anna, text: 'Готово', outcome: 'unhandled', ...fields }
    act(() => announce('tremzor-tre-insert-draft', request))
    return request.outcome
  }
  expect(ask({ jid: 'clara@kavinta.test' })).toBe('unhandled')
  expect(ask({ owner: 'clara@kavinta.test' })).toBe('unhandled')
  expect(ask()).toBe('accepted')
  expect(field().value).toBe('Готово')
  expect(ask()).toBe('busy')
})

test('an answer in a plain chat is encrypted, and belongs to that chat alone', () => {
  undo.push(plainModeSlot.connect(isPlainChatMode))
  setPlainChatMode(anna, boris, true)
  open()
  const reply = {
    id: 'm1',
    body: 'aesgcm://share.test/x.bin#0',
    from: boris,
    to: anna,
    mine: false,
    mediaKind: 'image' as const,
  }
  expect(document.body.textContent).toContain('Текст без сквозного шифрования')
  act(() => replyDraftStore.setState({ reply }))
  expect(document.body.textContent).toContain('Ответ boris🖼 Фото')
  expect(document.body.textContent).toContain('Этот черновик отправится с шифрованием')
  open('clara@kavinta.test')
  expect(replyDraftStore.getState().reply).toBeNull()
})

test('an answer in a group names the person, not the group', () => {
  const room = 'dacha@groups.kavinta.test'
  open(room)
  const message = { id: 'm1', body: 'Беру', from: room, to: room, ts: 1, mine: false, mucNick: 'Боря' }
  act(() => replyDraftStore.getState().setReply(message))
  expect(document.body.textContent).toContain('Ответ БоряБеру')
  act(() => useChatPrefs.getState().setNickname(boris, 'Сосед'))
  act(() => replyDraftStore.getState().setReply({ ...message, authenticatedSender: boris }))
  expect(document.body.textContent).toContain('Ответ СоседБеру')
  act(() => useChatPrefs.getState().setNickname(boris, ''))
})

test('no microphone comes under a mouse that rests where it has sent a text', () => {
  open()
  const button = (name: string) => document.querySelector(`[aria-label="${name}"]`)
  type('Купи хлеба')
  send(button('Отправить')!, new PointerEvent('click', { bubbles: true, pointerType: 'mouse' }))
  expect(field().value).toBe('')
  expect(button('Голосовое')).toBeNull()
  send(button('Отправить')!, new PointerEvent('pointerout', { bubbles: true }))
  expect(button('Голосовое')).not.toBeNull()
})

test('beside a field with words the button sends these, not the sound that is being recorded', () => {
  const button = (name: string) => document.querySelector(`.composer-box [aria-label="${name}"]`)
  const record = (locked: boolean) =>
    act(() => useVoice.setState({ running: { owner: anna, chat: boris, locked, seconds: 5 } }))
  undo.push(() => useVoice.setState({ running: undefined }))
  open()
  record(false)
  type('Купи хлеба')
  expect(button('Отправить')).toBeNull() // a hand still holds the microphone
  record(true)
  send(button('Отправить')!, new PointerEvent('click', { bubbles: true, pointerType: 'mouse' }))
  send(button('Отправить')!, new PointerEvent('pointerout', { bubbles: true }))
  expect(field().value).toBe('')
  expect(button('Голосовое')).toBeNull() // whoever presses there once more doesn't send the sound either
  expect(runningVoice()).toBeDefined()
  act(() => useVoice.setState({ running: undefined }))
  expect(button('Голосовое')).not.toBeNull()
})

test('an answer goes with the words that its author has corrected meanwhile, and without those that he deleted', () => {
  open()
  const said = { id: 'sum', body: 'Скидываемся по 5000', from: boris, to: anna, ts: 1, mine: false }
  act(() => void useSession.getState().addMessage(said))
  act(() => replyDraftStore.getState().setReply(said))
  act(() => useSession.getState().applyMessageCorrection(boris, said, 'Скидываемся по 15000'))
  expect(document.body.textContent).toContain('Скидываемся по 15000')
  expect(takeReply(boris)?.body).toBe('Скидываемся по 15000')
  act(() => replyDraftStore.getState().setReply(said))
  act(() => useSession.getState().markMessageRetracted(boris, said))
  expect(document.body.textContent).not.toContain('Скидываемся')
  expect(takeReply(boris)?.body).toBe('Сообщение удалено')
})

test('whoever was written to alone in a group reads that his answer goes to all', () => {
  const room = 'dacha@groups.kavinta.test'
  const { addMessage } = useSession.getState()
  const said = { from: room, body: 'Только тебе', mine: false, mucNick: 'Боря' }
  const warning = 'Ответ увидит вся группа'
  open(room)
  act(() => void addMessage({ ...said, id: 'm1', to: anna, ts: 1 }))
  expect(document.body.textContent).toContain(warning)
  act(() => void addMessage({ ...said, id: 'm2', to: room, ts: 2 }))
  expect(document.body.textContent).not.toContain(warning)
  act(() => replyDraftStore.getState().setReply({ ...said, id: 'm1', to: anna, ts: 1 }))
  expect(document.body.textContent).toContain(warning)
})
