import { type CabinMusic, type CabinStay, type MusicView } from '@/music/session/cabinSession'

const SILENCE: MusicView = {
  state: null,
  isDj: false,
  djPresent: false,
  clock: null,
  head: null,
  musicRoom: null,
  musicRoomName: '',
  handoverTargets: [],
  handoverRequests: [],
  handoverFeedback: '',
  handoverPending: false,
}

/** The music of a room, from the moment the user is there. */
export function cabinMusic(_stay: Omit<CabinStay, 'music'>, room: string): CabinMusic {
  return {
    room,
    view: () => SILENCE,
    followPeople() {},
    applySchedule() {},
    lineLost() {},
    lineBack: () => Promise.resolve(),
    leaveWarning: () => null,
    handOn: () => Promise.resolve(),
    end() {},
  }
}
