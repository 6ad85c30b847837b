import { openCabin, robotStream } from '@/cabinmedia/ports'
import { cabinSession, sampleRobotStream } from '@/cabins/ports'
import { unlockMusicContext as unlockForCalls } from '@/calls/ports'
import { accountReset } from '@/core/account/accountReset'
import { afterStart } from '@/core/afterStart'
import { currentCabin as currentCabinSlot } from '@/media/ports'
import { cabinSnapshot, currentCabin, loadMusicEngine, musicEngine, takeMusicMessage } from '@/music/door'
import { unlockMusicContext } from '@/music/player/musicContext'
import { cabinStay, onCabinChange } from '@/music/session/cabinSession'
import { callIqTakers, messageTakers } from '@/xmpp/ports'

/** Plugs the open cabin and its music into the rest. */
export function wireMusic(): void {
  const unlock = () => void unlockMusicContext()
  const close = async () => musicEngine()?.close()

  cabinSession.snapshot.connect(cabinSnapshot)
  cabinSession.on.connect(onCabinChange)
  cabinSession.open.connect(async (...cabin) => (await loadMusicEngine()).open(...cabin))
  cabinSession.close.connect(close)
  cabinSession.leaveCabin.connect(async (ask) => (await musicEngine()?.leaveCabin(ask)) ?? true)
  cabinSession.leaveQuestion.connect(() => musicEngine()?.leaveQuestion() ?? null)
  cabinSession.leaveWarning.connect(() => musicEngine()?.leaveWarning() ?? null)
  cabinSession.joinVoice.connect(async (options) => musicEngine()?.joinVoice(options))
  cabinSession.joinVoiceQuestion.connect(() => musicEngine()?.joinVoiceQuestion() ?? null)
  cabinSession.leaveVoice.connect(async () => musicEngine()?.leaveVoice())
  cabinSession.setMicOn.connect((on) => musicEngine()?.setMicOn(on))
  cabinSession.setDeafened.connect((deafened) => musicEngine()?.setDeafened(deafened))
  cabinSession.setPtt.connect((on) => musicEngine()?.setPtt(on))
  cabinSession.pttDown.connect(() => musicEngine()?.pttDown())
  cabinSession.pttUp.connect(() => musicEngine()?.pttUp())
  cabinSession.unlockMusicContext.connect(unlock)
  cabinSession.dropHostedMusic.connect((room) => musicEngine()?.dropHostedMusic(room))
  cabinSession.propose.connect((url, title) => {
    const music = musicEngine()
    return music?.snapshot().djPresent ? music.controls.propose(url, title) : null
  })
  messageTakers.join(takeMusicMessage)
  wireRobotStream()
  if (__WEB_SHELL__)
    afterStart.join(async () => (await import('@/music/capture/captureHandle')).setTresicCaptureHandle())

  openCabin.room.connect(() => cabinStay()?.room ?? null)
  openCabin.close.connect(close)
  openCabin.onChange.connect(onCabinChange)
  unlockForCalls.connect(unlock)
  currentCabinSlot.connect(currentCabin)
  accountReset.join(() => musicEngine()?.forget())
}

/** The voices ask for it, and nobody is in voice before the engine is there. */
function wireRobotStream(): void {
  const robot = () => musicEngine()?.robot
  callIqTakers.join((iq) => robot()?.handleIq(iq) ?? false)
  robotStream.syncSending.connect(async (...sound) => robot()?.syncSending(...sound))
  robotStream.stopSending.connect(() => robot()?.stopSending())
  robotStream.stopAll.connect(() => robot()?.stopAll())
  robotStream.dropOccupant.connect((occupantJid) => robot()?.dropOccupant(occupantJid))
  robotStream.danceStream.connect(() => robot()?.danceStream() ?? null)
  robotStream.danceReceiver.connect((stream, track) => robot()?.danceReceiver(stream, track))
  sampleRobotStream.connect(async (room) => (await robot()?.sampleCabinDiagnostics(room)) ?? [])
}
