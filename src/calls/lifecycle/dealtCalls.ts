import { type CallStep, callStep, sendCallNotice } from '@/calls/lifecycle/callMessages'
import { takeBackMissed } from '@/calls/lifecycle/callNotes'
import { currentCall, endLocally } from '@/calls/lifecycle/currentCall'
import { callReport } from '@/calls/report/callReport'
import { perAccount } from '@/core/account/perAccount'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { serverNow } from '@/core/serverTime'
import { readStoredList, writeStoredList } from '@/core/storedList'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'
import { flushLocalHistoryInTurn } from '@/xmpp/history/localHistory'

/** Calls that one of the user's devices has answered or declined, by id: when it said so. */
const dealtWith = perAccount(() => new Map<string, number>())

/** A busy fortnight, as far back as the archive is read again, has fewer. */
const KEPT = 500

function noteDealtWith(id: string, saidAt = serverNow()): void {
  const calls = dealtWith()
  calls.set(id, saidAt)
  if (calls.size > KEPT) calls.delete(calls.keys().next().value!)
}

/** Another device of the account has answered or declined: this one rings no longer. */
export function dealtWithElsewhere(id: string, saidAt?: number): void {
  noteDealtWith(id, saidAt)
  takeBackMissed(id)
  const call = currentCall()
  if (call?.session.id !== id || call.session.direction !== 'incoming' || call.acceptedHere) return
  log.info('call', '[call] ответили с другого своего устройства')
  const isDeclined = refusalOf(id) !== undefined
  callReport('ok', isDeclined ? 'звонок отклонён на другом устройстве' : 'трубку взяли на другом вашем устройстве')
  endLocally(call, 'ended', isDeclined ? undefined : 'Вы ответили в другом месте')
}

const callersWord = (caller: string, id: string) => `${caller} ${id}`

/** The caller says the same, where the device that took his call isn't trusted here yet. He speaks for his calls alone. */
export function dealtWithAsCallerSays(caller: string, id: string): void {
  noteDealtWith(callersWord(caller, id), 0)
  takeBackMissed(id, caller)
}

export const isDealtWithById = (id: string, caller: string): boolean =>
  dealtWith().has(id) || dealtWith().has(callersWord(caller, id))

/** By call: the word that turned it down. */
const refusals = new Map<string, Element>()

/** A call that isn't taken. Its caller invites again when his line was gone, and so missed the word about it. */
export function noteRefusal(word: Element): void {
  refusals.set(word.attrs.id!, word)
  if (refusals.size > KEPT) refusals.delete(refusals.keys().next().value!)
}

export const refusalOf = (id: string): Element | undefined => refusals.get(id)

/** Earlier versions name the message that invites otherwise than the call: there only the time tells. */
export const isDealtWith = ({ id, peer, ts }: { id: string; peer: string; ts: number }, within: number): boolean =>
  isDealtWithById(id, peer) ||
  (!id.startsWith('call') && [...dealtWith().values()].some((saidAt) => saidAt >= ts && saidAt < ts + within))

/** Also those whose line isn't stored yet. */
const settledNow = perAccount(() => new Set<string>())

/**
 * What became of an invitation here is told, or needs no word: the archive mustn't tell of it again. True once for each.
 * A page that dies or sleeps while it rings settles nothing.
 */
export function settleCall(id: string): boolean {
  const key = `tremzorchat-heard:${bareJid(getLocalJid())}`
  const word = `call ${id}`
  if (settledNow().has(id) || readStoredList(key).includes(word)) return false
  settledNow().add(id)
  // The shell must store the line about it first: a program that ends before reads of the call again.
  void flushLocalHistoryInTurn().then((isStored) => {
    if (isStored) writeStoredList(key, [...readStoredList(key), word].slice(-KEPT))
  })
  return true
}

/** The other devices fall silent. Those that are away read it in the archive, beside the invitation. */
export function tellOwnDevices(step: CallStep & ('accept' | 'reject'), id: string): Promise<void> {
  noteDealtWith(id)
  takeBackMissed(id) // the first invitation may have found this device unconfirmed
  return sendCallNotice(bareJid(getLocalJid()), callStep(step, id), xml('store', { xmlns: NS.HINTS }))
}
