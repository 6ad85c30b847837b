import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { insertAssistantDraft, openChatWithText } from '@/chat/drafts/assistantHandoff'
import {
  clearAllChatDrafts,
  getChatDraft,
  putChatDraftIfEmpty,
  resetChatDraftCache,
  setChatDraft,
  setChatDraftDeferred,
} from '@/chat/drafts/chatDrafts'
import {
  openComposerDraft,
  readComposerDraft,
  returnText,
  takeReturnedTexts,
  writeComposerDraft,
} from '@/chat/drafts/composerDraft'
import { requestOpenScreen, takeOpenScreenIntent } from '@/chat/drafts/openScreenIntent'
import { replyDraftStore } from '@/chat/drafts/replyDraft'
import { onAnnounced } from '@/core/appBus'
import { conversationKey } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'

const BOB = 'bob@kavinta.test'
const ME = 'alice@kavinta.test'
const KEY = `tremzor.chatDrafts.${ME}`
const stored = () => JSON.parse(localStorage.getItem(KEY) ?? 'null') as unknown

beforeEach(() => {
  useSession.setState({ jid: `${ME}/phone` })
  clearAllChatDrafts()
  localStorage.clear()
})
afterEach(() => {
  vi.useRealTimers()
  useSession.getState().reset()
})

describe('drafts', () => {
  test('belong to the chat, however it is addressed, and outlive the page', () => {
    setChatDraft('Bob@Kavinta.test/phone', 'Привет', 5)
    setChatDraft(BOB, 'Привет', 9)
    expect(stored()).toEqual({ [BOB]: { text: 'Привет', at: 5 } })
    resetChatDraftCache()
    expect(getChatDraft(BOB)).toBe('Привет')
    setChatDraft(BOB, ' \n')
    expect(stored()).toEqual({})
  })

  test('that were sent before the browser died are none', () => {
    const said = { id: 'a', from: ME, to: BOB, body: 'Привет', ts: 1000, mine: true }
    useSession.setState({ messages: { [conversationKey(ME, BOB)]: [said] } })
    const opens = (text: string, at: number) => {
      setChatDraft(BOB, text, at)
      return openComposerDraft({ owner: ME, chat: BOB, mode: null })
    }
    expect(opens('Привет', 900)).toBe('')
    expect(stored()).toEqual({})
    expect(opens('Привет', 1100)).toBe('Привет') // written once more
    expect(opens('Привет!', 900)).toBe('Привет!')
  })

  test('are stored cut, and the oldest gives way', () => {
    for (let n = 0; n <= 200; n++) setChatDraft(`p${n}@kavinta.test`, 'x'.repeat(n === 200 ? 20_001 : 1), n + 1)
    expect(getChatDraft('p0@kavinta.test')).toBe('')
    expect(getChatDraft('p1@kavinta.test')).toBe('x')
    expect(getChatDraft('p200@kavinta.test')).toHaveLength(20_001) // whoever looks into another chat loses nothing
    resetChatDraftCache()
    expect(getChatDraft('p200@kavinta.test')).toHaveLength(20_000)
    expect(putChatDraftIfEmpty(BOB, 'Нет места')).toBe(false)
  })

  test('of somebody who types are written at a pause, or when the page goes', () => {
    vi.useFakeTimers()
    setChatDraftDeferred(BOB, 'П', 1)
    vi.advanceTimersByTime(299)
    setChatDraftDeferred(BOB, 'Пр', 2)
    vi.advanceTimersByTime(299)
    expect(stored()).toBeNull()
    vi.advanceTimersByTime(1)
    expect(stored()).toEqual({ [BOB]: { text: 'Пр', at: 2 } })
    setChatDraftDeferred(BOB, 'При', 3)
    window.dispatchEvent(new Event('pagehide'))
    expect(stored()).toEqual({ [BOB]: { text: 'При', at: 3 } })
  })

  test('of two tabs stand side by side, and one that was sent in the other does not come back', () => {
    const carol = 'carol@kavinta.test'
    const inOtherTab = (drafts: object) => {
      const [oldValue, newValue] = [localStorage.getItem(KEY), JSON.stringify(drafts)]
      localStorage.setItem(KEY, newValue)
      window.dispatchEvent(new StorageEvent('storage', { key: KEY, oldValue, newValue }))
    }
    setChatDraft(BOB, 'Привет', 1)
    inOtherTab({ [BOB]: { text: 'Привет', at: 1 }, [carol]: { text: 'Там', at: 2 } })
    inOtherTab({ [carol]: { text: 'Там', at: 2 } })
    setChatDraft('dave@kavinta.test', 'Здесь', 3)
    expect(stored()).toEqual({ [carol]: { text: 'Там', at: 2 }, 'dave@kavinta.test': { text: 'Здесь', at: 3 } })
  })

  test.each(['nonsense', '[1]', '{"bob@kavinta.test":{"text":5},"x@kavinta.test":null}'])(
    'that are unusable count as none: %s',
    (text) => {
      localStorage.setItem(KEY, text)
      resetChatDraftCache()
      expect(getChatDraft(BOB)).toBe('')
      setChatDraft(BOB, 'Привет', 1)
      expect(stored()).toEqual({ [BOB]: { text: 'Привет', at: 1 } })
    },
  )

  test('are the account’s own, and go when it signs out, but not when others come and go', () => {
    const carol = 'carol@kavinta.test'
    setChatDraftDeferred(BOB, 'Сыну не говори')
    useSession.setState({ jid: carol })
    expect(getChatDraft(BOB)).toBe('')
    setChatDraft(BOB, 'Привет')
    clearAllChatDrafts()
    expect(getChatDraft(BOB)).toBe('')
    useSession.setState({ jid: ME })
    expect(getChatDraft(BOB)).toBe('Сыну не говори')
  })

  test.each([
    ['its owner', ME, 'От прежней версии'],
    ['whoever comes, where it named none', '', 'От прежней версии'],
    ['nobody else', 'carol@kavinta.test', ''],
  ])('of an earlier version go to %s', (_, owner, text) => {
    localStorage.setItem('tremzor.chatDrafts', JSON.stringify({ [BOB]: { text: 'От прежней версии', at: 1 } }))
    if (owner) localStorage.setItem('tremzor.chatDrafts.owner', owner)
    resetChatDraftCache()
    expect(getChatDraft(BOB)).toBe(text)
    expect(localStorage.getItem('tremzor.chatDrafts') === null).toBe(text !== '')
  })

  test('of a chat in Signal mode never reach the storage', () => {
    const place = { owner: ME, chat: BOB, mode: 'signal-chat' } as const
    writeComposerDraft(place, 'Тайна')
    expect(readComposerDraft(place)).toBe('Тайна')
    expect(readComposerDraft({ ...place, mode: null })).toBe('')
    expect(stored()).toBeNull()
  })
})

test('a returned text goes before what was typed meanwhile', () => {
  const place = { owner: ME, chat: BOB, mode: null }
  setChatDraft(BOB, 'и ещё')
  returnText(place, 'Первое')
  expect(getChatDraft(BOB)).toBe('Первое\nи ещё')
  const taken: string[] = []
  const release = takeReturnedTexts(({ chat }, text) => chat === BOB && taken.push(text) > 0)
  returnText(place, 'Второе')
  release()
  expect(taken).toEqual(['Второе'])
  expect(getChatDraft(BOB)).toBe('Первое\nи ещё')
})

describe("the assistant's text", () => {
  beforeEach(() => {
    const contacts = [
      { jid: BOB, name: 'Боб' },
      { jid: 'room@groups.kavinta.test', name: 'Группа', kind: 'group' as const },
    ]
    useSession.setState({ jid: ME, contacts })
    replyDraftStore.getState().clearReply()
  })
  afterEach(() => useSession.getState().reset())

  const request = (fields: object = {}) => ({
    jid: BOB,
    owner: ME,
    text: 'Готово',
    outcome: 'unhandled' as const,
    ...fields,
  })

  test('becomes the draft of a chat whose composer is closed, once', () => {
    const stop = onAnnounced('tremzor-tre-open-chat', (opened) => 'text' in opened && insertAssistantDraft(opened))
    expect(openChatWithText(BOB, ME, 'Готово')).toBe('accepted')
    expect(openChatWithText(BOB, ME, 'Ещё')).toBe('busy')
    stop()
    expect(getChatDraft(BOB)).toBe('Готово')
    expect(openChatWithText(BOB, ME, 'Никому')).toBe('unhandled')
  })

  test('finds its account again after the line broke, and no other one', () => {
    useSession.setState({ jid: `${ME}/phone` })
    const note = { kind: 'note', id: 'n1', jid: ME } as const
    expect(requestOpenScreen(note)).toBe(true)
    useSession.setState({ jid: ME }) // connecting again
    expect(insertAssistantDraft(request({ owner: `${ME}/phone` }))).toBe(true)
    expect(takeOpenScreenIntent('note')).toEqual(note)
    requestOpenScreen(note)
    useSession.setState({ jid: 'carol@kavinta.test' })
    useSession.setState({ jid: ME })
    expect(takeOpenScreenIntent('note')).toBeUndefined()
  })

  test.each([{ jid: 'room@groups.kavinta.test' }, { jid: 'stranger@kavinta.test' }, { owner: 'carol@kavinta.test' }])(
    'is not taken for %o',
    (fields) => {
      const asked = request(fields)
      expect(insertAssistantDraft(asked)).toBe(false)
      expect(asked.outcome).toBe('unhandled')
    },
  )

  test('waits while a reply is being written', () => {
    const asked = request()
    replyDraftStore.setState({ reply: { id: 'm1', body: 'Когда?', from: BOB, to: BOB, mine: false } })
    expect(insertAssistantDraft(asked)).toBe(false)
    expect(asked.outcome).toBe('busy')
  })
})
