import { cabinScreenState, publishCabinScreenState } from '@/cabinmedia/state/cabinMediaState'

const liveVideo = (stream: MediaStream) => stream.getVideoTracks().find(({ readyState }) => readyState !== 'ended')

/** Shows the others' cameras. A stream stays the same object while its picture does, so that no tile starts anew. */
export function publishCabinVideos(peers: readonly { nick: string; stream: MediaStream }[]): void {
  const before = cabinScreenState().videos
  const videos = peers.flatMap(({ nick, stream }) => {
    const track = liveVideo(stream)
    if (!track) return []
    const known = Object.hasOwn(before, nick) ? before[nick] : undefined
    return [[nick, known?.getVideoTracks().includes(track) ? known : new MediaStream([track])] as const]
  })
  const isSame =
    videos.length === Object.keys(before).length &&
    videos.every(([nick, stream]) => Object.hasOwn(before, nick) && before[nick] === stream)
  if (!isSame) publishCabinScreenState({ videos: Object.fromEntries(videos) })
}
