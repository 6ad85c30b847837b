import { port } from '@/core/ports'

/* What the voices, cameras and screens of a room ask of the folders above them. */

const settled = () => port((): Promise<void> => Promise.resolve())

/** The cabin whose screen is open, with or without the user's voice. */
export const openCabin = {
  /** Its bare JID. */
  room: port((): string | null => null),
  close: settled(),
  /** Told after each change; the answer unsubscribes. */
  onChange: port((_listener: () => void): (() => void) => () => {}),
}

/** A member who can be sent the computer's sound. */
export interface RobotTarget {
  nick: string
  occupantJid: string
  /** His device, as the room vouches for it. */
  route: string
  isCurrent(): boolean
}

/** The connections that carry the sound of somebody's computer beside the voices. */
export const robotStream = {
  /** Brings the connections in line with who is to hear the stream. */
  syncSending: port(
    (
      _room: string,
      _stream: MediaStream,
      _targets: readonly RobotTarget[],
      _isCurrent: () => boolean,
      _hasListeners: boolean,
    ): Promise<void> => Promise.resolve(),
  ),
  stopSending: port((): void => {}),
  stopAll: port((): void => {}),
  /** Ends what comes from or goes to one member. */
  dropOccupant: port((_occupantJid: string): void => {}),
  /** What everybody hears of it: the sound that goes out from here, else the one that comes in. */
  danceStream: port((): MediaStream | null => null),
  /** Where that sound comes in; its statistics know how loud it is. */
  danceReceiver: port((_stream: MediaStream, _track: MediaStreamTrack): RTCRtpReceiver | undefined => undefined),
}

/** The password of a cabin that the user may enter. */
export const roomPin = port((_room: string): Promise<string | undefined> => Promise.resolve(undefined))
