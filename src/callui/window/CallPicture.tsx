import { useCallView } from '@/callui/callView'
import { LiveVideo } from '@/callui/LiveVideo'
import type { MediaViewer } from '@/callui/viewer/useMediaViewer'
import type { CallCardState } from '@/callui/window/callCard'
import { ProfileAvatar } from '@/look/avatars/ProfileAvatar'

/** The peer's picture, and the own one in its corner. */
export function CallPicture({ card, viewer }: { card: CallCardState; viewer: MediaViewer }) {
  const remote = useCallView((view) => view.remote)
  const local = useCallView((view) => view.local)
  const { remotePicture, camOn, sharing, mirror, name, peer } = card
  const over = card.state === 'ended' // the tracks are gone, and what they leave has no shape
  // A screen is shown whole, and has no mirror: its text would be read backwards.
  const ownForm = sharing ? ' call-own-screen' : mirror ? ' call-mirrored' : ''
  return (
    <div ref={viewer.stageRef} className="call-picture" onDoubleClick={viewer.onDoubleClick}>
      <LiveVideo stream={remote?.stream} told={remote} className="call-remote" bind={viewer.bind} />
      {(over || !remotePicture) && <PeerPhoto name={name} peer={peer} />}
      {!over && (camOn || sharing) && (
        <LiveVideo stream={local?.stream} told={local} className={`call-own${ownForm}`} />
      )}
      {viewer.toolbar}
      {viewer.panel}
    </div>
  )
}

/** Until the picture comes, and once it is over. */
export const PeerPhoto = ({ name, peer }: { name: string; peer: string }) => (
  <div className="call-photo">
    <ProfileAvatar name={name} jid={peer} size={112} />
    <bdi>{name}</bdi>
  </div>
)
