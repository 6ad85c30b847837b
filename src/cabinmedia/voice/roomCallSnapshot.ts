export type PeerState = 'connecting' | 'active' | 'failed'

/** A member whom the user hears, or should hear. The record stays the same while it says the same. */
export interface RoomCallPeer {
  nick: string
  state: PeerState
  /** For the user, of a failed one. */
  error?: string
  /** He went away from the room, but his voice still comes. */
  away?: true
  /** The object stays the same for the whole session, its tracks come and go. */
  stream: MediaStream
}

/** The voice of a room as screens show it: the same object until something changes. */
export interface RoomCallSnapshot {
  room: string
  myNick: string
  micOn: boolean
  /** By nick. */
  peers: readonly RoomCallPeer[]
}

/** Nothing: read the snapshot again. "retired": the voice of that room ends for another one. */
export type RoomCallEvent = { type: 'retired'; room: string } | undefined
