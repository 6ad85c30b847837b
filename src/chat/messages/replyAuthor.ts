import { bareJid, jidResource, sameBareJid } from '@/core/jid'

interface QuoteContext {
  account: string
  peer: string
  peerName: string
  isRoom: boolean
}

const UNKNOWN = 'сообщение'

/** Who wrote a quoted message, as its quote says. */
export function replyAuthorLabel(author: string, { account, peer, peerName, isRoom }: QuoteContext): string {
  const address = author.trim()
  if (!address) return UNKNOWN
  const bare = bareJid(address)
  if (sameBareJid(bare, account)) return 'Вы'
  const nick = isRoom && jidResource(address).trim()
  if (nick) return nick
  if (peerName && sameBareJid(bare, peer)) return peerName
  return bare.split('@', 1)[0] || UNKNOWN
}
