import { bareJid, jidResource } from '@/core/jid'

const FLASH = 'msg-flash'
const FLASH_MS = 1600

/** The row of a quoted or named message. Ids are the senders' choice, so two people's messages may share one. */
export function findMessageElement(id: string, author?: string): HTMLElement | undefined {
  const rows = [...document.querySelectorAll<HTMLElement>('[data-msg-id]')].filter((row) => row.dataset.msgId === id)
  if (!author) return rows[0]
  const bare = bareJid(author)
  const nick = jidResource(author)
  const byAuthor = rows.find(({ dataset: { msgFrom, msgJid } }) => {
    if (msgFrom === author || msgFrom === bare || (nick && msgFrom === nick)) return true
    return msgFrom === 'me' && bareJid(msgJid) === bare
  })
  return byAuthor ?? rows[0]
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
