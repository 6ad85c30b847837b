import { perAccountStore } from '@/core/account/perAccount'
import { bareJid } from '@/core/jid'
import { logClockTime } from '@/core/log/logger'

type SendStage = 'encrypting' | 'transmitting' | 'success' | 'error'
type LineKind = 'info' | 'ok' | 'warn' | 'err'

export interface SendLogLine {
  id: string
  time: string
  text: string
  kind: LineKind
}

/** The latest send of one chat, step by step. */
export interface SendProgress {
  /** Whether the chat shows it. */
  active: boolean
  stage: SendStage
  title: string
  detail: string
  /** 0 to 100. */
  progress?: number
  logs: SendLogLine[]
  error?: string
  lastMessageId?: string
  lastUpdate: number
}

interface ProgressStore {
  byChat: Record<string, SendProgress>
  startSend: (chat: string, messageId?: string, title?: string, detail?: string) => void
  updateStage: (chat: string, stage: SendStage, title: string, detail?: string, progress?: number) => void
  addLog: (chat: string, text: string, kind?: LineKind) => void
  finishSuccess: (chat: string, title?: string, detail?: string) => void
  finishError: (chat: string, text: string) => void
  clear: (chat: string) => void
}

const HIDE_AFTER_MS = 1800
const LINES_KEPT_AT_START = 15
const LINES_KEPT = 25

const sendProgressHideTimers = new Map<string, ReturnType<typeof setTimeout>>()

function cancelHide(chat: string): void {
  clearTimeout(sendProgressHideTimers.get(chat))
  sendProgressHideTimers.delete(chat)
}

function line(text: string, kind: LineKind, tail = Math.random().toString(36).slice(2, 6)): SendLogLine {
  const now = Date.now()
  return { id: `${now}-${tail}`, time: logClockTime(now), text, kind }
}

const lineKindOf: Record<SendStage, LineKind> = {
  encrypting: 'info',
  transmitting: 'info',
  success: 'ok',
  error: 'err',
}

export const sendProgressStore = perAccountStore<ProgressStore>((set, get) => {
  const write = (chat: string, entry: SendProgress) => set({ byChat: { ...get().byChat, [chat]: entry } })

  /** Changes an entry that exists and appends a line to its log. */
  function change(jid: string, added: SendLogLine, fields: Partial<SendProgress> = {}): void {
    const chat = bareJid(jid)
    const entry = get().byChat[chat]
    if (!entry) return
    write(chat, { ...entry, ...fields, logs: [...entry.logs.slice(-LINES_KEPT), added], lastUpdate: Date.now() })
  }

  return {
    byChat: {},
    startSend(jid, messageId, title = 'Подготовка сообщения...', detail = 'Инициализация') {
      const chat = bareJid(jid)
      const before = get().byChat[chat]
      cancelHide(chat)
      write(chat, {
        active: true,
        stage: 'encrypting',
        title,
        detail,
        logs: [...(before?.logs.slice(-LINES_KEPT_AT_START) ?? []), line(`${title} (${detail})`, 'info', '0')],
        lastMessageId: messageId ?? before?.lastMessageId,
        lastUpdate: Date.now(),
      })
    },
    updateStage(jid, stage, title, detail, progress) {
      const fields = { ...(detail !== undefined && { detail }), ...(progress !== undefined && { progress }) }
      const text = detail ? `${title}: ${detail}` : title
      change(jid, line(text, lineKindOf[stage]), { active: true, stage, title, ...fields })
    },
    addLog: (jid, text, kind = 'info') => change(jid, line(text, kind)),
    finishSuccess(jid, title = 'Сообщение отправлено на сервер', detail = 'На сервере') {
      const chat = bareJid(jid)
      change(chat, line(`${title} ✓`, 'ok'), { stage: 'success', title, detail, progress: 100 })
      cancelHide(chat)
      const hide = () => {
        sendProgressHideTimers.delete(chat)
        const entry = get().byChat[chat]
        if (entry?.stage === 'success') write(chat, { ...entry, active: false })
      }
      sendProgressHideTimers.set(chat, setTimeout(hide, HIDE_AFTER_MS))
    },
    finishError(jid, text) {
      cancelHide(bareJid(jid))
      change(jid, line(`Ошибка: ${text}`, 'err'), {
        active: true,
        stage: 'error',
        title: 'Ошибка отправки',
        detail: text,
        error: text,
      })
    },
    clear(jid) {
      const chat = bareJid(jid)
      cancelHide(chat)
      const { [chat]: _gone, ...byChat } = get().byChat
      set({ byChat })
    },
  }
})
