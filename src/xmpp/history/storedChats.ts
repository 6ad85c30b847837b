import { type BridgeResult, platformBridge } from '@/core/platform/bridgeTypes'
import type { ChatMessage } from '@/core/session/chatMessage'
import { compareMessages } from '@/core/session/messageOrder'
import { sortedPlace } from '@/core/sortedPlace'
import type { Chats } from '@/xmpp/history/mergeHistory'
import { readMessages } from '@/xmpp/history/storedMessage'

/*
 * Shells replace a stored chat as a whole. With a year of a family's group, each new text held the page up for a third
 * of a second, and on a phone 20 MB went through the app. So the older messages of a long chat lie in blocks, which are
 * chats of their own to the shell, and are only written when something in them changes.
 */

/** Fifteen people write that in three weeks. */
const BLOCK = 2000

interface Block {
  /** Of the chat, with a number: "anna@a.test|boris@a.test|1". No address ends like that. */
  key: string
  /** As the shell has them. */
  messages: ChatMessage[]
}

/** By account and chat, the oldest first. What is newer than all of them lies under the chat's own key. */
const blocks = new Map<string, Block[]>()
const underWay = new Map<string, Promise<unknown>>()

const placeKey = (account: string, chatKey: string) => `${account} ${chatKey}`
const numberOf = ({ key }: Block) => Number(/\d+$/.exec(key))

export const sameRecords = (a: readonly ChatMessage[], b: readonly ChatMessage[]): boolean =>
  a.length === b.length && a.every((message, place) => message === b[place])

/** Another account is signed in, or nobody. */
export const forgetStoredChats = (): void => blocks.clear()

/** Everything stored for the account. Rejects when it can't be read. */
export async function readStoredChats(account: string): Promise<Chats> {
  const answer = await platformBridge()?.historyGetAll?.(account)
  if (answer && !answer.ok) throw new Error(answer.error ?? 'history not readable')
  const chats: Record<string, ChatMessage[]> = {}
  const older = new Map<string, Block[]>()
  for (const [key, stored] of Object.entries(answer?.chats ?? {})) {
    const messages = readMessages(stored)
    const chatKey = /^(.+\|.+)\|\d+$/.exec(key)?.[1]
    if (!chatKey) chats[key] = messages
    else if (messages.length > 0) older.set(chatKey, [...(older.get(chatKey) ?? []), { key, messages }])
  }
  for (const place of blocks.keys()) if (place.startsWith(placeKey(account, ''))) blocks.delete(place)
  for (const [chatKey, unordered] of older) {
    const ordered = unordered.toSorted((a, b) => compareMessages(a.messages[0]!, b.messages[0]!))
    blocks.set(placeKey(account, chatKey), ordered)
    chats[chatKey] = [...ordered.flatMap(({ messages }) => messages), ...(chats[chatKey] ?? [])]
  }
  return chats
}

/** One write of a chat after the other. The first begins at once: a closing page may get no second turn. */
function inTurn<T>(place: string, write: () => Promise<T>): Promise<T> {
  const before = underWay.get(place)
  const writing = before ? before.then(write, write) : write()
  underWay.set(place, writing)
  const end = () => underWay.get(place) === writing && underWay.delete(place)
  writing.then(end, end)
  return writing
}

/** Stores the chat's messages, which are in their order. */
export const putStoredChat = (account: string, chatKey: string, messages: ChatMessage[]): Promise<BridgeResult> =>
  inTurn(placeKey(account, chatKey), async () => {
    const put = async (key: string, part: ChatMessage[]): Promise<BridgeResult> =>
      (await platformBridge()?.historyPut?.(account, key, part)) ?? { ok: false }
    const older = blocks.get(placeKey(account, chatKey)) ?? []
    blocks.set(placeKey(account, chatKey), older)

    /** Takes blocks off a part that has become too long. Where that fails, it stays whole. */
    async function shorten(part: ChatMessage[], next?: Block): Promise<ChatMessage[]> {
      let rest = part
      while (rest.length > 2 * BLOCK) {
        const number = Math.max(0, ...older.map(numberOf)) + 1
        const block = { key: `${chatKey}|${number}`, messages: rest.slice(0, BLOCK) }
        if (!(await put(block.key, block.messages)).ok) break
        older.splice(next ? older.indexOf(next) : older.length, 0, block)
        rest = rest.slice(BLOCK)
      }
      return rest
    }

    let from = 0
    for (const block of older.slice()) {
      const last = block.messages.at(-1)
      const to = last ? Math.max(from, sortedPlace(messages, last, compareMessages)) : from
      const part = messages.slice(from, to)
      from = to
      if (sameRecords(part, block.messages)) continue
      const rest = await shorten(part, block)
      const answer = await put(block.key, rest)
      if (!answer.ok) return answer
      block.messages = rest
    }
    return put(chatKey, await shorten(messages.slice(from)))
  })

export const deleteStoredChat = (account: string, chatKey: string): Promise<unknown> =>
  inTurn(placeKey(account, chatKey), () => {
    const older = blocks.get(placeKey(account, chatKey)) ?? []
    blocks.delete(placeKey(account, chatKey))
    const keys = [...older.map(({ key }) => key), chatKey]
    return Promise.all(keys.map(async (key) => platformBridge()?.historyDelete?.(account, key)))
  })
