import { useLayoutEffect, useRef } from 'react'
import { useCallView } from '@/callui/callView'
import type { CallCardState } from '@/callui/window/callCard'
import { ProfileAvatar } from '@/look/avatars/ProfileAvatar'

interface LiveVideoProps {
  stream: MediaStream | undefined
  className: string
}

/** The element is made by hand: it may move to a window of its own, where React would not find it. */
function LiveVideo({ stream, className }: LiveVideoProps) {
  const host = useRef<HTMLDivElement>(null)
  const video = useRef<HTMLVideoElement>(null)
  useLayoutEffect(() => {
    const element = document.createElement('video')
    element.autoplay = element.muted = element.playsInline = true
    video.current = element
    host.current?.append(element)
    return () => element.remove()
  }, [])
  useLayoutEffect(() => {
    if (!video.current || !stream) return
    if (video.current.srcObject !== stream) video.current.srcObject = stream
    void video.current.play().catch(() => {})
  }, [stream])
  return <div ref={host} className={className} />
}

/** The peer's picture, and the own one in its corner. */
export function CallPicture({ card }: { card: CallCardState }) {
  const remote = useCallView((view) => view.remote)
  const local = useCallView((view) => view.local)
  const { remotePicture, camOn, sharing, mirror, name, peer } = card
  // A screen is shown whole, and has no mirror: its text would be read backwards.
  const ownForm = sharing ? ' call-own-screen' : mirror ? ' call-mirrored' : ''
  return (
    <div className="call-picture">
      <LiveVideo stream={remote?.stream} className="call-remote" />
      {!remotePicture && <PeerPhoto name={name} peer={peer} />}
      {(camOn || sharing) && <LiveVideo stream={local?.stream} className={`call-own${ownForm}`} />}
    </div>
  )
}

/** Until the picture comes. */
export const PeerPhoto = ({ name, peer }: { name: string; peer: string }) => (
  <div className="call-photo">
    <ProfileAvatar name={name} jid={peer} size={112} />
    <bdi>{name}</bdi>
  </div>
)
