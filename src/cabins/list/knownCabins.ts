import { roomInfo } from '@/cabins/rooms/cabinRooms'
import { perAccountStore } from '@/core/account/perAccount'

/** What the sources of the list have told. */
export interface KnownCabins {
  /** The user's own cabins by room. */
  names: ReadonlyMap<string, string>
  /** Those that the room service lists as the user's. */
  privateRooms: ReadonlySet<string>
  /** The cabins of his circles, as the service lists them. */
  circles: ReadonlyMap<string, string>
  /** Moves with `circles`. */
  circlesRevision: number
  /** Where the user is going in, from the press on. */
  entering: ReadonlySet<string>
  /** A new cabin is being made. */
  creating: boolean
  /** The list was read once. */
  loaded: boolean
}

export const knownCabins = perAccountStore<KnownCabins>(() => ({
  names: new Map(),
  privateRooms: new Set(),
  circles: new Map(),
  circlesRevision: 0,
  entering: new Set(),
  creating: false,
  loaded: false,
}))

export const setCircles = (circles: ReadonlyMap<string, string>): void =>
  knownCabins.setState(({ circlesRevision }) => ({ circles, circlesRevision: circlesRevision + 1 }))

export function dropCircle(room: string): void {
  const { circles } = knownCabins.getState()
  if (circles.has(room)) setCircles(new Map([...circles].filter(([other]) => other !== room)))
}

/** Takes the names where `isBetter` than the known one, or none is known. */
export function nameCabins(
  cabins: Iterable<{ jid: string; name: string }>,
  isBetter: (known: string) => boolean = () => false,
): void {
  const names = new Map(knownCabins.getState().names)
  for (const { jid, name } of cabins) {
    const known = names.get(jid)
    if (known === undefined || isBetter(known)) names.set(jid, name)
  }
  knownCabins.setState({ names })
}

export function dropCabin(room: string): void {
  const { names, privateRooms } = knownCabins.getState()
  knownCabins.setState({
    names: new Map([...names].filter(([other]) => other !== room)),
    privateRooms: new Set([...privateRooms].filter((other) => other !== room)),
  })
}

export function cabinName(room: string): string {
  const { circles, names } = knownCabins.getState()
  return circles.get(room) ?? names.get(room) ?? roomInfo(room).name
}
