import type { ShuttleMediaState, VideoFeed } from '@/domvara/state/mediaState'
import type { ShuttleParticipant } from '@/domvara/state/records'

export interface Tile {
  key: string
  person?: ShuttleParticipant
  name: string
  kind: 'camera' | 'screen' | 'avatar'
  feed?: VideoFeed
  stream?: MediaStream | null
  mirrored: boolean
}

interface Pictures {
  media: Pick<ShuttleMediaState, 'connected' | 'feeds'>
  participants: readonly ShuttleParticipant[]
  nameOf: (person: ShuttleParticipant) => string
  /** Of this device, or null. */
  camera: MediaStream | null
  screen: MediaStream | null
  videoOnly: boolean
  enlarged: string | null
}

/** What the stage shows, the enlarged one first. Without a picture there is no stage. */
export function buildTiles({ media, participants, nameOf, camera, screen, videoOnly, enlarged }: Pictures): Tile[] {
  const self = participants.find((person) => person.self)
  const own = (kind: 'camera' | 'screen', stream: MediaStream | null): Tile[] =>
    self && stream
      ? [{ key: `${self.peerId}:${kind}`, person: self, name: nameOf(self), kind, stream, mirrored: kind === 'camera' }]
      : []
  const pictures = media.connected
    ? media.feeds.map((feed): Tile => {
        const person = participants.find(({ peerId }) => peerId === feed.peerId)
        const name = person ? nameOf(person) : 'Участник'
        const mirrored = feed.local && feed.source === 'camera'
        return { key: feed.key, person, name, kind: feed.source, feed, stream: feed.stream, mirrored }
      })
    : [...own('camera', camera), ...own('screen', screen)]
  if (pictures.length === 0) return []
  const unseen = participants.filter(
    (person) => !pictures.some((tile) => tile.kind === 'camera' && tile.person === person),
  )
  const avatars = unseen.map((person): Tile => ({
    key: `${person.peerId}:avatar`,
    person,
    name: nameOf(person),
    kind: 'avatar',
    mirrored: false,
  }))
  const tiles = videoOnly ? pictures : [...pictures, ...avatars]
  return [...tiles.filter(({ key }) => key === enlarged), ...tiles.filter(({ key }) => key !== enlarged)]
}
