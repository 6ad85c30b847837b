interface CallVideo {
  /** Own camera and screen. */
  camOn: boolean
  screenOn: boolean
  /** Whether the peer says that it sends a picture; undefined while it said nothing. */
  peerVideo: boolean | undefined
  remoteTracks: readonly Pick<MediaStreamTrack, 'readyState' | 'muted'>[]
}

export const callHasVideo = ({ camOn, screenOn, peerVideo, remoteTracks }: CallVideo): boolean =>
  camOn ||
  screenOn ||
  (peerVideo !== false && remoteTracks.some(({ readyState, muted }) => readyState === 'live' && !muted))
