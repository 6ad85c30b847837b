import { bareJid, conversationKey } from '@/core/jid'
import { log } from '@/core/log/logger'
import { placeAtEnd } from '@/core/places/messagePlaces'
import { dropQueuedChat, dropQueuedText, forgetMessageRecoveryAuthorization } from '@/core/ports'
import { isHiddenMessage, withoutHiddenMessages } from '@/core/protocol/hiddenBody'
import { serverNow } from '@/core/serverTime'
import { type ChatMessage, SAID_FIELDS } from '@/core/session/chatMessage'
import { changeContact, findContact, patchContact } from '@/core/session/contactList'
import { openConversation } from '@/core/session/conversation'
import {
  deletedFromArchive,
  isDeletedHere,
  rememberCleared,
  rememberDeleted,
  withoutDeletedHere,
} from '@/core/session/deletedHere'
import { hiddenChatDecision, hiddenChatMarker } from '@/core/session/hiddenChats'
import {
  findSameIdentity,
  insertMessages,
  messageIds,
  replaceMessage,
  replaceMessages,
} from '@/core/session/messageIndex'
import { mergeMessageUpdate } from '@/core/session/messageMerge'
import { messageIdentity } from '@/core/session/messageOrder'
import { messagePreviewText } from '@/core/session/messagePreview'
import { forgetReaders, withKnownReaders } from '@/core/session/readers'
import { asItself, isChangeKnownIn } from '@/core/session/sameMessage'
import { DELETED, withoutQuotes } from '@/core/session/withoutQuotes'
import type { GetSession, MessageOperations, SetSession } from '@/core/session/sessionState'
import { noteWritten } from '@/core/session/noteWritten'
import { keepMark, readAndEmpty, storeTexts } from '@/core/session/unread'

/** What stays of a message that its author took back. Nothing may repair it, or its text would return. */
const retracted = (message: ChatMessage): ChatMessage => ({
  ...message,
  ...Object.fromEntries(SAID_FIELDS.map((field) => [field, undefined])),
  retracted: true,
  body: DELETED,
  mediaKind: 'text',
  omemoError: undefined,
  reactions: undefined,
  recoveryRequest: undefined,
})

const MAX_TAKEN_EDITS = 50

/** A new device can't read what changed the message, and learns from these ids that it is no message. */
const withChange = ({ takenEdits = [] }: ChatMessage, changeId: string): string[] =>
  [...takenEdits.filter((id) => id !== changeId), changeId].slice(-MAX_TAKEN_EDITS)

export function messageOperations(set: SetSession, get: GetSession): MessageOperations {
  const conversation = (peer: string) => openConversation(set, get, peer)

  /** Whoever writes for the first time comes into the list of chats. */
  const listChat = (peer: string, message: ChatMessage) => {
    if (!findContact(get().contacts, peer)) get().touchContact(peer, messagePreviewText(message), message.ts)
  }

  /** Whether messages may show in a chat that was removed; the first new one brings it back. */
  const passesHiddenChat = (peer: string, message: ChatMessage): boolean => {
    const decision = hiddenChatDecision(hiddenChatMarker(get().jid, peer), message)
    if (decision === 'unhide') get().allowChatBack(peer)
    return decision !== 'drop'
  }

  /** Whether nobody can ask for these messages any more. */
  const mayForget = (peer: string, refusal: string, ids?: string[]): boolean => {
    if (forgetMessageRecoveryAuthorization(bareJid(get().jid), bareJid(peer), ids)) return true
    log.warn('history', `${refusal}: recovery authorization could not be removed`)
    return false
  }

  return {
    addMessage: (message) => get().addMessages(message.mine ? message.to : message.from, [message]).length > 0,

    addMessages(peer, messages) {
      const chat = conversation(peer)
      if (!chat) return []
      const { account } = chat
      const isDeleted = messages[0]?.fromArchive
        ? deletedFromArchive(account, peer)
        : (message: ChatMessage) => isDeletedHere(account, peer, message)
      const added: ChatMessage[] = []
      let { list } = chat
      for (const received of messages) {
        if (isHiddenMessage(received)) continue
        const message = asItself(received, (same) => findSameIdentity(list, same))
        if (message.mine) noteWritten(peer, !message.fromArchive)
        if (isDeleted(message) || !passesHiddenChat(peer, message)) continue
        if (message.omemoError && isChangeKnownIn(list)(message)) continue

        const stored = findSameIdentity(list, message)
        if (stored) {
          const update = mergeMessageUpdate(stored, message)
          if (update) list = replaceMessage(list, stored, withKnownReaders(peer, update))
          continue
        }
        const placed =
          message.place === undefined && !message.fromArchive ? { ...message, place: placeAtEnd(peer, list) } : message
        list = insertMessages(list, [withKnownReaders(peer, placed)])
        added.push(message)
      }
      chat.store(list)
      const last = added.at(-1)
      if (last) listChat(peer, last)
      return added
    },

    prependMessages(peer, messages) {
      const chat = conversation(peer)
      if (!chat) return 0
      const marker = hiddenChatMarker(get().jid, peer)
      const decide = (message: ChatMessage) => hiddenChatDecision(marker, { ...message, fromArchive: true })
      const isKnownChange = isChangeKnownIn(chat.list)
      const page = withoutDeletedHere(chat.account, peer, withoutHiddenMessages(messages)).filter(
        (message) => message.id && decide(message) !== 'drop' && !isKnownChange(message),
      )
      if (!page.length) return 0
      if (page.some(({ mine }) => mine)) noteWritten(peer, false)
      if (marker) get().allowChatBack(peer)

      const merged = new Map<ChatMessage, ChatMessage>()
      const added = new Map<string, ChatMessage>()
      const find = (same: ChatMessage) => findSameIdentity(chat.list, same) ?? added.get(messageIdentity(same))
      for (const received of page) {
        const message = asItself(received, find)
        if (message !== received && withoutDeletedHere(chat.account, peer, [message]).length === 0) continue
        const stored = findSameIdentity(chat.list, message)
        if (stored) {
          const update = mergeMessageUpdate(merged.get(stored) ?? stored, message)
          if (update) merged.set(stored, withKnownReaders(peer, update))
        } else {
          const identity = messageIdentity(message)
          const twin = added.get(identity)
          added.set(identity, twin ? (mergeMessageUpdate(twin, message) ?? twin) : withKnownReaders(peer, message))
        }
      }
      const next = insertMessages(replaceMessages(chat.list, merged), [...added.values()])
      chat.store(next)
      if (next !== chat.list) listChat(peer, next.at(-1)!)
      return added.size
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

    clearChat(peer) {
      const { jid: account } = get()
      if (!account || !mayForget(peer, 'Chat clear deferred')) return
      dropQueuedChat(bareJid(peer))
      forgetReaders(peer)
      readAndEmpty(set, get, bareJid(peer)) // or the next start would count them again
      const { [conversationKey(account, peer)]: cleared = [], ...messages } = get().messages
      rememberCleared(account, peer, cleared, findContact(get().contacts, peer)?.lastTs)
      const empty = { lastPreview: undefined, lastTs: undefined }
      set({ messages, contacts: changeContact(get().contacts, peer, (contact) => patchContact(contact, empty)) })
    },
  }
}
