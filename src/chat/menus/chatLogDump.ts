import { toBase64 } from '@/core/bytes'
import { APP_VERSION } from '@/core/config'
import { errorText } from '@/core/errorText'
import { bareJid, conversationKey, localPart } from '@/core/jid'
import { log, type LogEntry } from '@/core/log/logger'
import { redactLogText } from '@/core/log/redaction'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { detectPlatform } from '@/core/platform/detect'
import type { ChatMessage } from '@/core/session/chatMessage'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'

const MAX_LINES = 800
const MAX_MESSAGES = 120

interface ChatLogResult {
  ok: boolean
  via: 'saveFile' | 'clipboard' | 'none'
  error?: string
}

const dataText = ({ data }: LogEntry) => (data === undefined ? '' : JSON.stringify(data))

const logLine = (entry: LogEntry) =>
  [entry.ts, `[${entry.level}]`, `[${entry.cat}]`, entry.msg, dataText(entry)].filter(Boolean).join(' ')

const messageLine = (message: ChatMessage) =>
  [
    Number.isFinite(message.ts) ? new Date(message.ts).toISOString() : '?',
    message.mine ? 'out' : 'in',
    message.id,
    `kind=${message.mediaKind ?? 'text'}`,
    `mime=${message.mime ?? '-'}`,
    `chars=${message.body?.length ?? 0}`,
    message.encrypted && 'e2ee',
    message.omemoError && 'OMEMO_FAIL',
  ]
    .filter(Boolean)
    .join(' | ')

/** Trouble of any kind, milestones, and whatever names one of the two people. */
function relatedEntries(entries: LogEntry[], own: string, peer: string): LogEntry[] {
  const names = [peer, localPart(peer), localPart(own), bareJid(own)].filter(Boolean)
  return entries.filter((entry) => {
    if (entry.level === 'error' || entry.level === 'warn' || entry.msg.startsWith('MARKER|')) return true
    const text = `${entry.cat} ${entry.msg} ${dataText(entry)}`.toLowerCase()
    return names.some((name) => text.includes(name))
  })
}

/** What the program knows about one conversation, for its developers: no texts, keys or addresses. */
export function buildChatLogDump(jid: string): string {
  const { jid: account, conn, contacts, messages } = useSession.getState()
  const peer = bareJid(jid) || jid
  const own = account ?? ''
  const chat = messages[own ? conversationKey(own, peer) : peer] ?? []
  const contact = findContact(contacts, peer)
  const entries = log.getBuffer()
  const related = relatedEntries(entries, own, peer)
  const lines = [
    `Tremzor dump ${new Date().toISOString()}`,
    `platform: ${detectPlatform()}`,
    `version: ${APP_VERSION}`,
    `me: ${own}`,
    `peer: ${peer}`,
    `contact: ${contact?.name || '-'} kind=${contact?.kind ?? '-'}`,
    `conn: ${conn}`,
    `messages in chat: ${chat.length}`,
    `log buffer: ${entries.length} related: ${related.length}`,
    '',
    '=== WARN / ERROR / MARKER / этот чат ===',
    ...(related.length ? related.slice(-MAX_LINES).map(logLine) : ['(пусто – буфер мог очиститься после перезапуска)']),
    '',
    `=== Сообщения (хвост ${MAX_MESSAGES}) ===`,
    ...chat.slice(-MAX_MESSAGES).map(messageLine),
    '',
    '=== конец ===',
  ]
  return redactLogText(lines.join('\n'))
}

function dumpFileName(peer: string): string {
  const chat = (bareJid(peer) || 'chat').replace(/[^\p{L}\p{N}_.@-]+/gu, '_')
  const time = new Date().toISOString().replace(/[:.]/g, '-').slice(0, 19)
  return `tremzor-log-${chat}-${time}.txt`
}

/** Saves a log through the shell or, where that isn't possible, copies it. */
export async function saveChatLog(text: string, peer: string, marker: string): Promise<ChatLogResult> {
  log.marker(marker, { peer, bytes: text.length })
  const bridge = platformBridge()
  if (bridge?.saveFile) {
    const dataBase64 = toBase64(new TextEncoder().encode(text))
    const saved = await bridge
      .saveFile({ dataBase64, fileName: dumpFileName(peer), mime: 'text/plain' })
      .catch(() => undefined)
    if (saved?.ok) return { ok: true, via: 'saveFile' }
  }
  try {
    await navigator.clipboard.writeText(text)
    return { ok: true, via: 'clipboard' }
  } catch (error) {
    return { ok: false, via: 'none', error: errorText(error) }
  }
}

export const exportChatLog = (peer: string): Promise<ChatLogResult> =>
  saveChatLog(buildChatLogDump(peer), peer, 'CHAT_LOG_EXPORT')
