import { bareJid, conversationKey } from '@/core/jid'
import { log } from '@/core/log/logger'
import { dropQueuedChat, dropQueuedText, forgetMessageRecoveryAuthorization } from '@/core/ports'
import { serverNow } from '@/core/serverTime'
import { type ChatMessage, SAID_FIELDS } from '@/core/session/chatMessage'
import { changeContact, findContact, patchContact } from '@/core/session/contactList'
import { openConversation, storeTexts } from '@/core/session/conversation'
import { chatOfDeletions, deletedHere, rememberCleared, rememberDeleted } from '@/core/session/deletedHere'
import { findSameIdentity, messageIds, replaceMessage } from '@/core/session/messageIndex'
import { isUnsent } from '@/core/session/messageMerge'
import { messagePreviewText } from '@/core/session/messagePreview'
import { forgetReaders } from '@/core/session/readers'
import { DELETED, withoutQuotes } from '@/core/session/withoutQuotes'
import type { GetSession, MessageOperations, SetSession } from '@/core/session/sessionState'
import { takeTexts } from '@/core/session/takeTexts'
import { keepMark, readAndEmpty } from '@/core/session/unread'

/** What stays of a message that its author took back. Nothing may repair it, or its text would return. */
const retracted = (message: ChatMessage): ChatMessage => ({
  ...message,
  ...Object.fromEntries(SAID_FIELDS.map((field) => [field, undefined])),
  retracted: true,
  body: DELETED,
  mediaKind: 'text',
  omemoError: undefined,
  reactions: undefined,
  reactedAt: undefined,
  recoveryRequest: undefined,
})

const MAX_TAKEN_EDITS = 50

/** A new device can't read what changed the message, and learns from these ids that it is no message. */
const withChange = ({ takenEdits = [] }: ChatMessage, changeId: string): string[] =>
  [...takenEdits.filter((id) => id !== changeId), changeId].slice(-MAX_TAKEN_EDITS)

export function messageOperations(set: SetSession, get: GetSession): MessageOperations {
  const conversation = (peer: string) => openConversation(set, get, peer)

  /** Whether nobody can ask for these messages any more. */
  const mayForget = (peer: string, refusal: string, ids?: string[]): boolean => {
    if (forgetMessageRecoveryAuthorization(bareJid(get().jid), bareJid(peer), ids)) return true
    log.warn('history', `${refusal}: recovery authorization could not be removed`)
    return false
  }

  return {
    addMessage: (message) => get().addMessages(message.mine ? message.to : message.from, [message]).length > 0,
    addMessages(peer, messages, way = messages[0]?.fromArchive ? 'archive' : 'live') {
      const chat = conversation(peer)
      if (!chat) return []
      const { list, added } = takeTexts({ ...chat, peer }, messages, way)
      chat.store(list)
      const last = list.at(-1)!
      // Whoever writes for the first time comes into the list of chats.
      if (added.length > 0 && !findContact(get().contacts, peer))
        get().touchContact(peer, messagePreviewText(last), last.ts)
      return added
    },

    patchOwnMessage(id, fields) {
      const { messages } = get()
      for (const [key, list] of Object.entries(messages)) {
        const message = list.findLast((candidate) => candidate.mine && candidate.id === id)
        if (!message) continue
        const next = replaceMessage(list, message, { ...message, ...fields, id })
        storeTexts(set, get, { [key]: next })
        return
      }
    },

    applyMessageCorrection(peer, target, body, editId, editedAt) {
      const chat = conversation(peer)
      const message = chat && findSameIdentity(chat.list, target)
      if (!message || message.retracted) return // another own device took it back while this edit waited
      const corrected: ChatMessage = { ...message, body, edited: true, editedAt, cabinInvite: undefined }
      if (editId) corrected.takenEdits = withChange(message, editId)
      chat.store(replaceMessage(chat.list, message, corrected))
    },

    markMessageRetracted(peer, target, removalId) {
      const chat = conversation(peer)
      const message = chat && findSameIdentity(chat.list, target)
      if (!message || !mayForget(peer, 'Retraction deferred', messageIds(message))) return
      const removed = retracted(message)
      if (removalId) removed.takenEdits = withChange(message, removalId)
      chat.store(replaceMessage(withoutQuotes(chat.list, new Set([message])), message, removed))
    },

    deleteMessageLocal: (peer, target) => get().deleteMessagesLocal(peer, [target]),
    deleteMessagesLocal(peer, targets) {
      const chat = conversation(peer)
      if (!chat) return
      const { account, list } = chat
      const known = targets.map((target) => findSameIdentity(list, target) ?? target)
      if (!mayForget(peer, 'Message deletion deferred', known.flatMap(messageIds))) return
      for (const target of targets) if (target.mine) dropQueuedText(target.id)
      const asked = new Set(known)
      const gone = list.filter((message) => asked.has(message))
      if (gone.length === 0) return
      const left = withoutQuotes(list, asked).filter((message) => !asked.has(message))
      const mark = keepMark(bareJid(peer), list, left)
      rememberDeleted(account, peer, gone, { left, mark })
      chat.store(left)
      if (left.length === 0) get().touchContact(peer, '', serverNow())
    },

    followDeletions(key) {
      const peer = chatOfDeletions(get().jid ?? '', key)
      const chat = peer && conversation(peer)
      if (!chat) return
      const isDeleted = deletedHere('archive', chat.account, peer)
      const isWithdrawn = deletedHere('disk', chat.account, peer) // by name: whoever clears a chat means what was said
      const gone = new Set(chat.list.filter((message) => (isUnsent(message) ? isWithdrawn : isDeleted)(message)))
      if (gone.size > 0) chat.store(withoutQuotes(chat.list, gone).filter((message) => !gone.has(message)))
    },

    clearChat(peer) {
      const { jid: account } = get()
      if (!account || !mayForget(peer, 'Chat clear deferred')) return
      dropQueuedChat(bareJid(peer), findContact(get().contacts, peer)?.mucAbsence !== undefined)
      forgetReaders(peer)
      readAndEmpty(set, get, bareJid(peer)) // or the next start would count them again
      const { [conversationKey(account, peer)]: cleared = [], ...messages } = get().messages
      rememberCleared(account, peer, cleared, findContact(get().contacts, peer)?.lastTs)
      const empty = { lastPreview: undefined, lastTs: undefined }
      set({ messages, contacts: changeContact(get().contacts, peer, (contact) => patchContact(contact, empty)) })
    },
  }
}
