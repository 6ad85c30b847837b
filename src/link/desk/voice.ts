import { mayRevive, nextRevival, type Revivals } from '@/cabinmedia/microphone/revivals'
import { showToast } from '@/core/notify/toast'
import { isOverheard, overheardText } from '@/core/recordings'
import { requestGeneration } from '@/core/requestGeneration'
import { type DeskLink, isDeskCurrent, sendDeskMessage, usableDesk } from '@/link/desk/deskLink'
import { getDeskState, patchDeskState } from '@/link/desk/deskState'

const requests = requestGeneration()
/** The own microphone, and what plays the peer's. */
let microphone: MediaStreamTrack | undefined
let speaker: HTMLAudioElement | undefined
let revivals: Revivals = { since: 0, count: 0 }

/** Plays the peer's voice, which stays silent until the user's own microphone is on. */
export function playPeerVoice(link: DeskLink, stream: MediaStream): void {
  speaker ??= new Audio()
  const playing = speaker
  playing.autoplay = true
  playing.muted = getDeskState().audioMuted
  playing.srcObject = stream
  link.undo.push(() => {
    playing.srcObject = null
    if (speaker === playing) speaker = undefined
  })
}

/** Either side would hear what is meant for the other. */
const inTalk = () => overheardText('говорите в Линке')

function audioSender(connection: RTCPeerConnection): RTCRtpSender | undefined {
  const carries = (track: MediaStreamTrack | null) => track?.kind === 'audio'
  return connection.getTransceivers().find(({ sender, receiver }) => carries(receiver.track) || carries(sender.track))
    ?.sender
}

/** Own microphone and the peer's voice together. Answers what went wrong, for the user. */
export async function setLinkVoice(on: boolean): Promise<string | null> {
  const link = usableDesk()
  if (link?.trusted) return 'Микрофон недоступен в доверенном сеансе'
  if (!link) return 'Канал ещё не открыт'
  const isWanted = requests.begin()
  const isCurrent = () => isWanted() && isDeskCurrent(link)
  const sender = audioSender(link.connection)
  if (!sender) return 'Голос в этом сеансе недоступен: на той стороне старая версия'
  if (on) return isOverheard() ? inTalk() : speak(link, sender, isCurrent)
  await sender.replaceTrack(null).catch(() => {}) // the track is stopped all the same
  if (!isCurrent()) return null
  microphone?.stop()
  microphone = undefined
  if (speaker) speaker.muted = true
  patchDeskState({ micOn: false, audioMuted: true })
  sendDeskMessage({ t: 'voice', on: false }, link)
  return null
}

async function speak(link: DeskLink, sender: RTCRtpSender, isCurrent: () => boolean): Promise<string | null> {
  const audio = { echoCancellation: true, noiseSuppression: true, autoGainControl: true }
  let opened: MediaStreamTrack[] = []
  try {
    opened = (await navigator.mediaDevices.getUserMedia({ audio })).getTracks()
    if (!isCurrent()) return null
    const track = opened.find(({ kind }) => kind === 'audio')
    if (!track) return 'Микрофон не нашёлся'
    if (isOverheard()) return inTalk() // it began while the microphone opened
    link.undo.push(() => track.stop())
    await sender.replaceTrack(track)
    if (!isCurrent()) return null
    microphone?.stop()
    microphone = track
    opened = opened.filter((other) => other !== track)
  } catch {
    return isCurrent() ? 'Микрофон не открылся' : null
  } finally {
    for (const track of opened) track.stop()
  }
  if (speaker) {
    speaker.muted = false
    void speaker.play().catch(() => {}) // it plays by itself as soon as the browser allows
  }
  patchDeskState({ micOn: true, audioMuted: false })
  sendDeskMessage({ t: 'voice', on: true }, link)
  followMicrophone(microphone, link)
  return null
}

function followMicrophone(track: MediaStreamTrack, link: DeskLink): void {
  const lose = () => void replaceLost(track, link)
  track.addEventListener('ended', lose)
  if (track.readyState === 'ended') lose()
}

/** The headset went, or the system took it away: the next microphone takes its place, or the user reads that none does. */
async function replaceLost(lost: MediaStreamTrack, link: DeskLink): Promise<void> {
  if (microphone !== lost || !isDeskCurrent(link)) return
  microphone = undefined
  patchDeskState({ micOn: false })
  revivals = nextRevival(revivals, Date.now())
  const problem = mayRevive(revivals) ? await setLinkVoice(true) : 'Микрофон пропал и не открылся снова'
  if (!problem || !isDeskCurrent(link)) return
  await setLinkVoice(false)
  showToast(`${problem}: вас не слышат`)
}
