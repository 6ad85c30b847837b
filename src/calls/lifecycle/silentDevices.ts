import { type Call, callTimer, untilOver } from '@/calls/lifecycle/call'
import { proposal, sendCallNotice } from '@/calls/lifecycle/callMessages'
import { isGoing, setState } from '@/calls/lifecycle/currentCall'
import { isUnanswered } from '@/calls/lifecycle/noAnswer'
import { onAnnounced } from '@/core/appBus'
import { resourcesOf } from '@/core/session/contactOf'
import { hasUnconfirmedDevice } from '@/crypto/manager/unconfirmedDevices'

/* Somebody with a new phone: it neither rings nor makes others ring before its fingerprint was compared. */

/** The caller learns what such a device waits for; once he has compared the fingerprint, it rings too. */
export function watchSilentDevices(call: Call): void {
  if (!isGoing(call)) return
  const { id, peerJid, media } = call.session
  const look = () => isUnanswered(call.session) && setState(call, { silentDevice: hasUnconfirmedDevice(peerJid) })
  const stops = [
    onAnnounced('tremzor-omemo-device-list-changed', ({ peer }) => peer === peerJid && look()),
    onAnnounced('tremzor-omemo-device-verified', ({ peer }) => {
      if (peer !== peerJid || !isUnanswered(call.session)) return
      look()
      void sendCallNotice(peerJid, proposal(id, media))
    }),
  ]
  untilOver(call, () => stops.forEach((stop) => stop()))
  look()
}

/** A program that is online says at once that it rings. */
const SILENCE_MS = 6000
const SILENCE_NOTE =
  'Пока не звонит: у собеседника, похоже, нет связи. Если это устройство у вас новое, он должен сначала сверить его отпечаток'

/** The other way round only the peer can help: his device opens nothing of ours, and can't say so. */
export function armSilence(call: Call): void {
  callTimer(call, SILENCE_MS, () => {
    const { peerJid, silentDevice } = call.session
    const isOnline = resourcesOf(peerJid).length > 0
    if (isOnline && isUnanswered(call.session) && !call.ringsThere && !silentDevice)
      setState(call, { note: SILENCE_NOTE })
  })
}

export function endSilence(call: Call): void {
  call.ringsThere = true
  if (call.session.note === SILENCE_NOTE) setState(call, { note: undefined })
}
