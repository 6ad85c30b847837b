import type { ClipboardEvent } from 'react'
import { showToast } from '@/core/notify/toast'
import type { ChatMessage } from '@/core/session/chatMessage'
import { messageDomId } from '@/core/session/messageOrder'
import { copyTextQuietly } from '@/core/window/copyText'
import { fetchAttachmentAsFile } from '@/media/download/attachmentBytes'

const FAILED = 'Не удалось скопировать'

export async function copyOrTell(text: string): Promise<void> {
  if (!(await copyTextQuietly(text))) showToast(FAILED)
}

/** What is marked, without the times: a code would end with one. */
export function markedText(selection = getSelection()!): string {
  const { documentElement: page } = document
  page.toggleAttribute('data-copying', true)
  const text = selection.toString()
  page.toggleAttribute('data-copying', false)
  return text
}

/** For what is copied by keys. */
export function copyMarked(event: ClipboardEvent): void {
  const selection = getSelection()
  if (!selection || selection.isCollapsed) return
  event.preventDefault()
  event.clipboardData.setData('text/plain', markedText(selection))
}

/** What was marked when an answer took the focus. */
let kept: { range: Range; words: string } | undefined

/**
 * A double click marks a word and begins an answer, which takes the focus and with it the browser's mark. Whoever only
 * wanted the word still sees and copies it, until he writes or presses something. Answers its undo.
 */
export function keepMarked(field: HTMLTextAreaElement): () => void {
  const selection = getSelection()
  if (!selection || selection.isCollapsed) return () => {}
  const range = selection.getRangeAt(0).cloneRange()
  const words = markedText(selection)
  kept = { range, words }
  CSS.highlights?.set('kept-mark', new Highlight(range)) // older browsers have none

  const ended = new AbortController()
  const { signal } = ended
  const end = () => {
    ended.abort()
    kept = undefined
    CSS.highlights?.delete('kept-mark')
  }
  const onCopy = (event: globalThis.ClipboardEvent) => {
    if (field.selectionStart !== field.selectionEnd) return
    event.preventDefault()
    event.clipboardData?.setData('text/plain', words)
  }
  field.addEventListener('copy', onCopy, { signal })
  field.addEventListener('input', end, { signal })
  // The other button opens the menu, which copies it too.
  window.addEventListener('pointerdown', ({ button }) => button === 0 && end(), { capture: true, signal })
  return end
}

/** What the user marked, if the message is a part of it. */
export function markedWords(message: ChatMessage): string {
  const selection = getSelection()
  const row = document.getElementById(messageDomId(message))
  if (row && kept?.range.intersectsNode(row)) return kept.words.trim()
  return row && selection?.containsNode(row, true) ? markedText(selection).trim() : ''
}

/** Clipboards take pictures as PNG alone. */
async function pictureOf(url: string, message: ChatMessage): Promise<Blob> {
  const picture = await createImageBitmap(await fetchAttachmentAsFile(url, message))
  const canvas = new OffscreenCanvas(picture.width, picture.height)
  canvas.getContext('2d')!.drawImage(picture, 0, 0)
  return canvas.convertToBlob({ type: 'image/png' })
}

/**
 * A picture is copied as one: its link holds the key that opens it. Another attachment is copied as its link, and of a
 * text the marked words where there are any.
 */
export async function copyMessage(message: ChatMessage, marked = ''): Promise<void> {
  const { mediaKind, mediaUrl, body } = message
  if (marked || !mediaUrl || !mediaKind || mediaKind === 'text') return copyOrTell(marked || body)
  if (mediaKind !== 'image' && mediaKind !== 'sticker') return copyOrTell(mediaUrl)
  try {
    // The promise goes in at once: later the browser wouldn't take it for the user's wish.
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': pictureOf(mediaUrl, message) })])
  } catch {
    showToast(FAILED)
  }
}
