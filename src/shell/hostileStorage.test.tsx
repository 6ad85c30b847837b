import fc from 'fast-check'
import { afterEach, expect, test, vi } from 'vitest'
import type { ChatMessage } from '@/core/session/chatMessage'
import { tries } from '@/core/testing/tries'

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'
const room = 'club@groups.kavinta.test'

/** Everything that the program keeps in the browser, and may find damaged or planted. */
const keys = [
  'tremzorchat-settings',
  'tremzorchat-chat-prefs',
  'tremzorchat-account',
  'tremzorchat-readby',
  `tremzorchat-people:${anna}`,
  `tremzorchat-groups:${anna}`,
  `tremzorchat-mam-sync:${anna}`,
  `tremzorchat-room-sync:${anna}:${room}`,
  `tremzorchat-omemo:${anna}`,
  `tremzor.textOutbox.${anna}`,
  `tremzor.noReturn.v1:${anna}`,
  `tremzor.omemo.roomRecipients.v1:${anna}:${room}`,
  `tremzor:message-recovery-authorizations:1:${anna}`,
  'tremzor.chatDrafts',
  'tremzor.chatDrafts.owner',
  `tremzor.chatDrafts.${anna}`,
  'tremzor.local-errors.v1',
  `tremzor.zozazud.v1:${anna}`,
  'tremzor.zozazud.notes',
  `tremzor.tre.timers.v1:${anna}`,
  `tremzor.tre.phrases.v1:${anna}`,
  `tremzor.tre.memory.v1:${anna}`,
  `tremzor.link.enrollment.${anna}`,
  'tremzor.link.enrollment.legacyOwner',
  'tremzor.link.deskId',
  'tremzor.link.pinHash',
  `tremzor.link.book.v2:${encodeURIComponent(anna)}`,
  'tremzor.link.recent.v1',
  'tremzor.link.controlMode',
  'tremzor.link.peerPins',
  `tremzor.passport.session:${anna}`,
  `tremzor.passport.snapshot:${anna}`,
  `tremzor.passport.telegram:${anna}`,
  `tremzor.passport.telegramPending:${anna}`,
  'tremzor.omemo.diagnostics.v1',
  'tremzor.status.journal',
  'tremzorchat-radar',
  'tc_last_error',
]

afterEach(() => {
  localStorage.clear()
  delete window.tremzorchat
  vi.resetModules()
})

const awkward = fc.constantFrom(
  null,
  [],
  {},
  '',
  0,
  -1,
  1e308,
  true,
  '__proto__',
  [null],
  { a: null },
  { toString: 0 },
  'x'.repeat(10_000),
)
const names =
  'id to body byJid ts attempts nextAt failed replyTo at ids dev lastId lastTs archiveOnly by order unread pinned muted folders omemoDeviceTrust user domain password state steps title'.split(
    ' ',
  )
const json = fc.letrec<{ value: unknown }>((tie) => ({
  value: fc.oneof(
    { depthSize: 'small' },
    awkward,
    fc.string(),
    fc.array(tie('value'), { maxLength: 4 }),
    fc.dictionary(fc.oneof(fc.constantFrom(...names, boris, '__proto__'), fc.string()), tie('value'), { maxKeys: 6 }),
  ),
})).value
/** Half of the records have the outer form that the stores look for. */
const record = fc.oneof(
  fc.string(),
  json.map((value) => JSON.stringify(value)),
  json.map((state) => JSON.stringify({ state, version: 0 })),
)

/** The shell's files of messages. */
const history = fc.dictionary(
  fc.constantFrom(`${anna}|${boris}`, `${anna}|${room}`, '|', '__proto__'),
  fc.oneof(
    json,
    fc.array(
      fc.oneof(
        json,
        fc.dictionary(fc.constantFrom('id', 'from', 'to', 'body', 'ts', 'mine', 'mucNick', 'stanzaIds'), json),
      ),
      { maxLength: 5 },
    ),
  ),
) as fc.Arbitrary<Record<string, ChatMessage[]>>

test('whatever lies in its stores, the program starts and a text gets through', async () => {
  // Each start goes on by itself after the test: what it logs while the worker closes would fail the whole run.
  for (const method of ['debug', 'info', 'log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue()
  await fc.assert(
    fc.asyncProperty(fc.tuple(...keys.map(() => record)), history, async (records, chats) => {
      localStorage.clear()
      window.tremzorchat = { platform: 'win32', historyGetAll: () => Promise.resolve({ ok: true, chats }) }
      for (const [place, key] of keys.entries()) localStorage.setItem(key, records[place]!)
      vi.resetModules()
      const { connectPorts } = await import('@/shell/wiring')
      const { useSession } = await import('@/core/session/sessionStore')
      const { getTextOutbox } = await import('@/xmpp/outbox/appTextOutbox')
      const { sendChatMessage } = await import('@/xmpp/sending/sendText')
      const { handleChatMessage } = await import('@/xmpp/receiving/handleMessage')
      const { setLocalJid } = await import('@/xmpp/client/sessionRuntime')
      const { loadRoomRecipients } = await import('@/crypto/trust/roomRecipients')
      const { loadArchiveSyncPoint } = await import('@/xmpp/archive/syncPoint')
      const { getChatDraft } = await import('@/chat/drafts/chatDrafts')
      const { loadProfile } = await import('@/core/account/savedAccount')
      const { initLocalHistory, waitForLocalHistory } = await import('@/xmpp/history/localHistory')
      const { xml } = await import('@/xmpp/client/createXmppClient')
      const { watchTimers } = await import('@/assistant/timers/dueWatcher')
      const { phrasesOfAccount } = await import('@/assistant/phrases/savedPhrases')
      const { readMemoryItems } = await import('@/assistant/memory/memoryRecords')
      const { useStatusStore } = await import('@/settings/status/statusStore')
      const { webRadarStatus } = await import('@/settings/radar/webRadar')
      const { lastCrashText } = await import('@/core/log/lastCrash')
      const { enrolledLinkId, enrolledPasswordEnabled } = await import('@/link/device/enrollment')
      const { getActiveGrants } = await import('@/link/grants/trustedGrants')
      const { getRecentLinks } = await import('@/link/book/recentLinks')
      const { getLinkCards } = await import('@/link/book/deviceBook')

      connectPorts()
      getTextOutbox()
      await loadProfile()
      initLocalHistory()
      useSession.getState().setOnline(`${anna}/1`)
      setLocalJid(`${anna}/1`)
      useSession.getState().setContacts([{ jid: boris, name: 'Борис' }])
      loadRoomRecipients(anna, room)
      loadArchiveSyncPoint(anna)
      getChatDraft(boris)
      useStatusStore.getState().note('check', 'всё')
      expect(webRadarStatus().queued).toBeGreaterThanOrEqual(0)
      lastCrashText()
      watchTimers(anna, () => {})()
      phrasesOfAccount(anna)
      readMemoryItems(anna)
      expect(enrolledLinkId(anna)).toMatch(/^\d{9}$/)
      expect(enrolledPasswordEnabled(anna, true)).toBeTypeOf('boolean')
      const grants = `tremzor.link.trusted.v2:${encodeURIComponent(anna)}:${enrolledLinkId(anna)}`
      localStorage.setItem(grants, records[0]!)
      expect([...getActiveGrants(anna, enrolledLinkId(anna)!), ...getRecentLinks(anna)]).toEqual([])
      expect(getLinkCards(anna)).toEqual([])
      expect(await waitForLocalHistory(1000)).toBe(true)

      useSession.getState().setActive(boris) // a record may well say that the chat was removed
      await sendChatMessage(boris, 'привет')
      await handleChatMessage(xml('message', { type: 'chat', from: boris, to: anna, id: 'm1' }, xml('body', {}, 'да')))
      const bodies = Object.values(useSession.getState().messages).flatMap((list) => list.map(({ body }) => body))
      expect(bodies).toEqual(expect.arrayContaining(['привет', 'да']))
    }),
    tries(30),
  )
})
