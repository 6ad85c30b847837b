import { bareJid, jidResource } from '@/core/jid'

const FLASH = 'msg-flash'
const FLASH_MS = 1600

/** Whether an address, as a quote names it, means who sent a message: `from` as rows carry it, and the bare JID. */
export function isAuthor(author: string, from: string | undefined, jid: string | undefined): boolean {
  const bare = bareJid(author)
  const nick = jidResource(author)
  return from === author || from === bare || (nick !== '' && from === nick) || (from === 'me' && bareJid(jid) === bare)
}

/** The row of a message. Ids are the senders' choice, so two people's messages may share one. */
export function findMessageElement(id: string, author?: string): HTMLElement | undefined {
  const rows = [...document.querySelectorAll<HTMLElement>('[data-msg-id]')].filter((row) => row.dataset.msgId === id)
  const byAuthor = author && rows.find(({ dataset }) => isAuthor(author, dataset.msgFrom, dataset.msgJid))
  return byAuthor || rows[0]
}

/** Brings a message to the middle of the view and lights it up. Nothing happens when it isn't drawn. */
export function jumpToMessage(id: string, author?: string): void {
  const row = findMessageElement(id, author)
  if (!row) return
  row.scrollIntoView({ behavior: 'smooth', block: 'center' })
  row.classList.remove(FLASH)
  row.getBoundingClientRect() // without a layout in between the animation would not start anew
  row.classList.add(FLASH)
  setTimeout(() => row.classList.remove(FLASH), FLASH_MS)
}
