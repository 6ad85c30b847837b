import { useLayoutEffect, useRef } from 'react'
import { useCallView } from '@/callui/callView'
import type { MediaViewer } from '@/callui/viewer/useMediaViewer'
import type { CallCardState } from '@/callui/window/callCard'
import { ProfileAvatar } from '@/look/avatars/ProfileAvatar'

interface LiveVideoProps {
  stream: MediaStream | undefined
  className: string
  /** Takes the element, and nothing when it goes; always the same function. */
  bind?: (video: HTMLVideoElement | null) => void
}

/** The element is made by hand: it may move to a window of its own, where React would not find it. */
function LiveVideo({ stream, className, bind }: LiveVideoProps) {
  const host = useRef<HTMLDivElement>(null)
  const video = useRef<HTMLVideoElement>(null)
  useLayoutEffect(() => {
    const element = document.createElement('video')
    element.autoplay = element.muted = element.playsInline = true
    video.current = element
    host.current?.append(element)
    bind?.(element)
    return () => {
      bind?.(null)
      element.remove()
    }
  }, [bind])
  useLayoutEffect(() => {
    if (!video.current || !stream) return
    if (video.current.srcObject !== stream) video.current.srcObject = stream
    void video.current.play().catch(() => {})
  }, [stream])
  return <div ref={host} className={className} />
}

/** The peer's picture, and the own one in its corner. */
export function CallPicture({ card, viewer }: { card: CallCardState; viewer: MediaViewer }) {
  const remote = useCallView((view) => view.remote)
  const local = useCallView((view) => view.local)
  const { remotePicture, camOn, sharing, mirror, name, peer } = card
  // A screen is shown whole, and has no mirror: its text would be read backwards.
  const ownForm = sharing ? ' call-own-screen' : mirror ? ' call-mirrored' : ''
  return (
    <div ref={viewer.stageRef} className="call-picture" onDoubleClick={viewer.onDoubleClick}>
      <LiveVideo stream={remote?.stream} className="call-remote" bind={viewer.bind} />
      {!remotePicture && <PeerPhoto name={name} peer={peer} />}
      {(camOn || sharing) && <LiveVideo stream={local?.stream} className={`call-own${ownForm}`} />}
      {viewer.toolbar}
      {viewer.panel}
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
