import { perAccount } from '@/core/account/perAccount'
import { bareJid } from '@/core/jid'
import { keepItemAnyway } from '@/core/keptStorage'
import { serverNow } from '@/core/serverTime'
import { readItem } from '@/core/storedItem'
import { keepStoredList, readStoredList } from '@/core/storedList'
import { taskQueue } from '@/core/taskQueue'
import { withTimeout } from '@/core/withTimeout'
import { formerDecisionsKey, hiddenPeople } from '@/media/location/formerChoice'
import { hidePlaceFrom, untickContacts, usePlaceChoice } from '@/media/location/placeChoice'
import { captureSession } from '@/xmpp/client/captureSession'
import type { Element } from '@/xmpp/client/createXmppClient'
import { deleteNode, isAnswer } from '@/xmpp/client/publishNode'
import { readNotes } from '@/xmpp/client/readNotes'
import { openSealed, waitForKeys } from '@/xmpp/client/sealedNotes'
import { encryption } from '@/xmpp/ports'
import { untilRosterLoaded } from '@/xmpp/roster/knownPeople'

/*
 * Until the end of 2026 the user's devices noted in his account whom he hides his place from: encrypted, and before that
 * unencrypted, where anybody with his password could write. Each device takes over once what it finds there.
 */
const SEALED_NODE = 'urn:tremzor:geo:people:1'
const OPEN_NODE = 'urn:tremzor:geo:people:0'

/** A device that wasn't started for two months finds no notes any more, and knows only what it knew itself. */
const NOTES_UNTIL = Date.UTC(2027, 2, 1)
/** Two tries on a slow line. */
const ROSTER_MS = 30_000

/** "read", or "removed". */
const stateKey = (account: string) => `tremzor.geoNotes.${account}`

/** It hides, and never shows. */
function readOpenNote(item: Element): string[] {
  const { at, hidden } = item.getChild('person', OPEN_NODE)?.attrs ?? {}
  return hidden === 'true' ? [`${bareJid(item.attrs.id)} ${at} hidden`] : []
}

async function takeNotes(): Promise<void> {
  const { client, account, sameAccount, sameConnection } = captureSession()
  const state = readItem(stateKey(account))
  if (state === 'removed' || (state && serverNow() < NOTES_UNTIL)) return
  if (!client || !(await waitForKeys(sameConnection))) throw new Error('notes not read')
  if (!state) {
    const [sealed, open] = await Promise.all([readNotes(client, SEALED_NODE), readNotes(client, OPEN_NODE)])
    const key = formerDecisionsKey(account)
    let staysClosed = false
    for (const item of sealed) {
      if (!sameAccount()) return
      const [head, ...lines] = (await openSealed(item))?.split('\n') ?? []
      // At once: no note can be decrypted twice.
      if (head === SEALED_NODE) keepStoredList(key, [...readStoredList(key), ...lines])
      else staysClosed ||= item.attrs.id !== String(encryption.getDeviceId())
    }
    if (staysClosed) await withTimeout(untilRosterLoaded(), ROSTER_MS, 'no contacts yet')
    if (!sameAccount()) return
    // The other device wasn't confirmed: whom he hides from there, only he knows.
    if (staysClosed && !usePlaceChoice.getState().geoShare) untickContacts()
    hidePlaceFrom(hiddenPeople([...readStoredList(key), ...open.flatMap(readOpenNote)]))
    keepItemAnyway(stateKey(account), 'read') // read again, they would undo what he ticks now
  }
  if (serverNow() < NOTES_UNTIL) return
  for (const node of [SEALED_NODE, OPEN_NODE])
    await deleteNode(client, node).catch((error: unknown) => {
      if (!isAnswer(error)) throw error // else there was none
    })
  keepItemAnyway(stateKey(account), 'removed')
}

const inTurn = perAccount(taskQueue)

/** Nobody learns where the user is before. Rejects when the server doesn't answer. */
export const takeFormerNotes = (): Promise<void> => inTurn()(takeNotes)
