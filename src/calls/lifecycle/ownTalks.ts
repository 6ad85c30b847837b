import { type Call, untilOver } from '@/calls/lifecycle/call'
import { callStep, sendCallNotice } from '@/calls/lifecycle/callMessages'
import { tellOwnDevices } from '@/calls/lifecycle/dealtCalls'
import { perAccount } from '@/core/account/perAccount'
import { makeId } from '@/core/ids'
import { bareJid } from '@/core/jid'
import { NS } from '@/core/namespaces'
import { serverNow } from '@/core/serverTime'
import { useSettings } from '@/core/settings/settingsStore'
import { xml } from '@/xmpp/client/createXmppClient'
import { onDeviceSeen } from '@/xmpp/client/onDeviceSeen'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'

/* The user talks on one of his devices: a cabin at another one would hear it. */

/**
 * A phone that dies, and earlier versions, never say that a talk is over. Whoever talks for longer is heard in a cabin
 * that he enters then.
 */
const LONGEST_TALK_MS = 2 * 3_600_000

/** By call: when another own device said so. Zero once the microphone was shut for it. */
const talks = perAccount(() => new Map<string, number>())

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
  talks().set(id, 0) // this device hears it too
  roomTalk().saidAt = serverNow()
  for (const step of ['accept', 'finish'] as const)
    void sendCallNotice(own, callStep(step, id), xml('no-store', { xmlns: NS.HINTS }))
}

/**
 * False when it was known, since it is said again to each device that shows up, or when he has come into a room here
 * after that.
 */
export function noteTalkElsewhere(id: string, saidAt: number): boolean {
  const isNew = !talks().has(id)
  if (isNew) talks().set(id, Date.now())
  return isNew && saidAt > roomTalk().saidAt
}

export const endTalkElsewhere = (id: string): void => void talks().delete(id)

/** The user enters a voice. Once for each talk: a microphone that he turns on after that is meant. */
export function muteForTalkElsewhere(): void {
  const heard = [...talks()].filter(([, since]) => Date.now() - since < LONGEST_TALK_MS)
  for (const [id] of heard) talks().set(id, 0)
  if (heard.length > 0) useSettings.getState().patch({ cabinMicMuted: true })
}
