import type { TimelinePosition } from '@/cabins/musicRoomSnapshot'
import { useSession } from '@/core/session/sessionStore'
import { startAppSoundCapture, startTabSoundCapture, stopSoundCapture } from '@/music/capture/soundCapture'
import { recognizeForAccount } from '@/music/recognition/followAccount'
import { setMusicVolume } from '@/music/player/musicVolume'
import { closeCabin, forgetSession, leaveCabin, leaveQuestion, leaveWarning } from '@/music/session/closeCabin'
import { dropHostedMusic, hostCabin } from '@/music/host/hostElsewhere'
import { musicControls } from '@/music/host/musicControls'
import { musicHead } from '@/music/host/musicParty'
import { takeMusic } from '@/music/host/takeMusic'
import { cabinRobotStream } from '@/music/robot/robotStream'
import { cabinStay } from '@/music/session/cabinSession'
import { openCabin } from '@/music/session/openCabin'
import { sessionSnapshot } from '@/music/session/sessionSnapshot'
import { addFiles, addFromUrl } from '@/music/uploads/addFiles'
import { enterCabinVoice, joinVoiceQuestion, leaveCabinVoice } from '@/music/voice/joinVoice'
import { pttDown, pttUp, setDeafened, setMicOn, setPtt } from '@/music/voice/microphoneRules'

/** The open cabin with its voice and music: everything behind the door. */
export const engine = {
  snapshot: sessionSnapshot,
  open: openCabin,
  close: closeCabin,
  forget: forgetSession,
  takeMusic,
  controls: musicControls,
  /** Where the music is at this moment. */
  head: (): TimelinePosition | null => {
    const party = cabinStay()?.music.party
    return party ? musicHead(party) : null
  },
  hostCabin,
  dropHostedMusic,
  leaveCabin,
  leaveQuestion,
  leaveWarning,
  joinVoice: enterCabinVoice,
  joinVoiceQuestion,
  leaveVoice: leaveCabinVoice,
  setMicOn,
  setDeafened,
  setPtt,
  pttDown,
  pttUp,
  setMusicVolume,
  addFiles,
  addFromUrl,
  robot: cabinRobotStream,
  startAppSoundCapture,
  startTabSoundCapture,
  stopSoundCapture,
}

export type MusicEngine = typeof engine

recognizeForAccount()
useSession.subscribe(recognizeForAccount)
