import { type Call, untilOver } from '@/calls/lifecycle/call'
import { callStep, sendCallNotice } from '@/calls/lifecycle/callMessages'
import { tellOwnDevices } from '@/calls/lifecycle/dealtCalls'
import { perAccount } from '@/core/account/perAccount'
import { makeId } from '@/core/ids'
import { bareJid } from '@/core/jid'
import { NS } from '@/core/namespaces'
import { serverNow } from '@/core/serverTime'
import { resourcesOf } from '@/core/session/contactOf'
import { useSettings } from '@/core/settings/settingsStore'
import { xml } from '@/xmpp/client/createXmppClient'
import { onDeviceSeen } from '@/xmpp/client/onDeviceSeen'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'

/* The user talks on one of his devices: a cabin at another one would hear it. */

/** Earlier versions never say that a talk is over. Whoever talks for longer is heard in a cabin that he enters then. */
const LONGEST_TALK_MS = 2 * 3_600_000

/** By call: which other own device said so last, and since when. Zero once the microphone was shut for it. */
const talks = perAccount(() => new Map<string, { device: string; since: number }>())

/** When this device said last that he is heard in a room here. */
const roomTalk = perAccount(() => ({ saidAt: 0 }))

/** Tells the other devices of the user, also one that wakes up later, until the call is over. */
export function tellOwnTalk(call: Call): void {
  const { id } = call.session
  const own = bareJid(getLocalJid())
  void tellOwnDevices('accept', id)
  untilOver(
    call,
    onDeviceSeen(own, (device) => void sendCallNotice(device, callStep('accept', id))),
  )
  untilOver(call, () => void sendCallNotice(own, callStep('finish', id), xml('store', { xmlns: NS.HINTS })))
}

/**
 * Tells them once that he is heard in a room now. They leave their voice as for a call; it is over at once, so that he
 * isn't muted there later. Nothing of it is stored: it counts only now.
 */
export function tellOwnRoomTalk(): void {
  const own = bareJid(getLocalJid())
  const id = makeId('room')
  roomTalk().saidAt = serverNow()
  for (const step of ['accept', 'finish'] as const)
    void sendCallNotice(own, callStep(step, id), xml('no-store', { xmlns: NS.HINTS }))
}

/**
 * False when it was known, since it is said again to each device that shows up, or when he has come into a room here
 * after that.
 */
export function noteTalkElsewhere(id: string, saidAt: number, device: string): boolean {
  const known = talks().get(id)
  talks().set(id, { device, since: known?.since ?? Date.now() })
  return !known && saidAt > roomTalk().saidAt
}

export const endTalkElsewhere = (id: string): void => void talks().delete(id)

/** A device that dies in a talk can't say that it is over. One whose line only broke says again that he talks there. */
function isGone(device: string): boolean {
  const online = resourcesOf(getLocalJid() ?? '') // with this device
  return online.length > 0 && !online.includes(device)
}

/** The user enters a voice. Once for each talk: a microphone that he turns on after that is meant. */
export function muteForTalkElsewhere(): void {
  const heard = [...talks().values()].filter(
    ({ device, since }) => Date.now() - since < LONGEST_TALK_MS && !isGone(device),
  )
  for (const talk of heard) talk.since = 0
  if (heard.length > 0) useSettings.getState().patch({ cabinMicMuted: true })
}
