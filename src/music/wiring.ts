/*
 * Connects the open cabin and its music engine to the ports through which the calls, the media
 * code and the XMPP layer reach them. The engine is loaded on demand, and here only `open` loads
 * it. The other handlers look it up on each call and do nothing, or give a neutral answer, while
 * there is none. wireMusic has to run before these ports are of use.
 */
import { openCabin, robotStream } from '@/cabinmedia/ports'
import { cabinSession, sampleRobotStream } from '@/cabins/ports'
import { unlockMusicContext as unlockForCalls } from '@/calls/ports'
import { accountReset } from '@/core/account/accountReset'
import { afterStart } from '@/core/afterStart'
import { connectPorts } from '@/core/ports'
import { currentCabin as currentCabinSlot } from '@/media/ports'
import { cabinSnapshot, currentCabin, loadMusicEngine, musicEngine, takeMusicMessage } from '@/music/door'
import { unlockMusicContext } from '@/music/player/musicContext'
import { cabinStay, onCabinChange } from '@/music/session/cabinSession'
import { restMusicSoon } from '@/music/session/restMusicSoon'
import { callIqTakers, messageTakers } from '@/xmpp/ports'

/** Plugs the open cabin and its music into the rest. */
export function wireMusic(): void {
  // Shared by the cabin session port and the calls port, so both unlock sound the same way. The
  // promise is not awaited.
  const unlock = () => {
    void unlockMusicContext()
    restMusicSoon() // the cabin may refuse him
  }
  // Resolves at once when no engine is loaded, and serves both ports that can close the cabin.
  const close = async () => musicEngine()?.close()

  connectPorts(cabinSession, {
    snapshot: cabinSnapshot,
    on: onCabinChange,
    // The caller waits for the engine to load first, then for the cabin to open.
    open: async (...cabin) => (await loadMusicEngine()).open(...cabin),
    close,
    // False also when there is no stay at all, since `closing` is then undefined.
    isClosing: () => cabinStay()?.closing !== undefined,
    // Without an engine there is nothing to leave, so the answer is true and the caller may go on.
    leaveCabin: async (ask) => (await musicEngine()?.leaveCabin(ask)) ?? true,
    leaveQuestion: () => musicEngine()?.leaveQuestion() ?? null,
    leaveWarning: () => musicEngine()?.leaveWarning() ?? null,
    joinVoice: async (options) => musicEngine()?.joinVoice(options),
    joinVoiceQuestion: () => musicEngine()?.joinVoiceQuestion() ?? null,
    leaveVoice: async () => musicEngine()?.leaveVoice(),
    setMicOn: (on) => musicEngine()?.setMicOn(on),
    setDeafened: (deafened) => musicEngine()?.setDeafened(deafened),
    setPtt: (on) => musicEngine()?.setPtt(on),
    pttDown: () => musicEngine()?.pttDown(),
    pttUp: () => musicEngine()?.pttUp(),
    unlockMusicContext: unlock,
    dropHostedMusic: (room) => musicEngine()?.dropHostedMusic(room),
    // Gives null without an engine or while no DJ is present; the proposal is then not made.
    propose: (url, title) => {
      const music = musicEngine()
      return music?.snapshot().djPresent ? music.controls.propose(url, title) : null
    },
  })
  messageTakers.join(takeMusicMessage)
  wireRobotStream()
  // The capture module is imported only when this flag is set, and only once the afterStart
  // callback runs.
  if (__WEB_SHELL__)
    afterStart.join(async () => (await import('@/music/capture/captureHandle')).setTresicCaptureHandle())

  connectPorts(openCabin, {
    room: () => cabinStay()?.room ?? null,
    close,
    onChange: onCabinChange,
  })
  unlockForCalls.connect(unlock)
  currentCabinSlot.connect(currentCabin)
  // An engine that was never loaded has nothing to forget, so the reset does not load one.
  accountReset.join(() => musicEngine()?.forget())
}

/** The voices ask for it, and nobody is in voice before the engine is there. */
function wireRobotStream(): void {
  // Looked up anew on each call: a robot kept from the time of wiring would be undefined for good,
  // as the engine comes later.
  const robot = () => musicEngine()?.robot
  // False means the stanza was not handled here, which is also the answer without an engine.
  callIqTakers.join((iq) => robot()?.handleIq(iq) ?? false)
  connectPorts(robotStream, {
    syncSending: async (...sound) => robot()?.syncSending(...sound),
    stopSending: () => robot()?.stopSending(),
    stopAll: () => robot()?.stopAll(),
    dropOccupant: (occupantJid) => robot()?.dropOccupant(occupantJid),
    danceStream: () => robot()?.danceStream() ?? null,
    danceReceiver: (stream, track) => robot()?.danceReceiver(stream, track),
  })
  sampleRobotStream.connect(async (room) => (await robot()?.sampleCabinDiagnostics(room)) ?? [])
}
