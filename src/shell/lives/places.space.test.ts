import type { TestDevice } from '@/shell/testing/device'
import { moveIn, nameOf } from '@/shell/testing/family'
import { type Life, lives } from '@/shell/testing/life'
import { pass } from '@/shell/testing/simulation'
import type { Person } from '@/xmpp/testing/people'

/*
 * Whoever shows his place is seen where he is by those whom he ticked, and by nobody else. Whoever hides is seen nowhere.
 * On the map of a chat everybody sees who shares his GPS there.
 *
 * A step is tried by its name: STORY="anna1 shows the place, anna2 hides the place, quiet" npx vitest run src/shell/lives/places --silent=false
 * What devices can do stands in `loadParts` of `testing/device.ts`.
 */

/** What the user of a device has decided there. */
interface Mind {
  shows: boolean
  seenBy: Set<Person>
  /** Where it is: no two are ever at the same latitude. */
  place: number
}

/** On the map of a chat a place comes every 6 s. */
const FRESH_MS = 20_000

async function begin(): Promise<Life> {
  const family = await moveIn({ anna1: 'phone', anna2: 'web', boris1: 'phone', boris2: 'desktop', clara1: 'phone' })
  await family.confirmAll()
  await family.meetInGroups()

  let places = 0
  const newPlace = () => 10 + ++places / 100
  const othersOf = ({ person }: TestDevice) => family.people.filter((other) => other !== person)
  const minds = new Map(
    family.devices.map((device): [TestDevice, Mind] => [
      device,
      { shows: false, seenBy: new Set(othersOf(device)), place: newPlace() },
    ]),
  )
  const mindOf = (device: TestDevice) => minds.get(device)!
  /** Who may ever see somebody at a place. */
  const allowed = new Map<number, Set<Person>>()
  const lies = new Set<string>()

  const mapOn = (device: TestDevice) =>
    device.isOpen ? device.does(({ useGeoSession }) => useGeoSession.getState()) : null
  const chatOfMap = (device: TestDevice) =>
    family.chatsOf(device).find((chat) => family.jidOf(device, chat) === mapOn(device)?.peer)
  const sharesIn = (device: TestDevice, chat?: string) =>
    mapOn(device)?.mySharing === true && chatOfMap(device) === chat
  const sharesWith = (device: TestDevice, person: Person) =>
    sharesIn(
      device,
      family.directChatsOf(device).find((chat) => family.jidOf(device, chat) === person.jid),
    )

  /** Whom the device shows its place to, also before it hears what was decided on another one. */
  function note(device: TestDevice): void {
    if (!device.isOpen) return
    const choice = device.does(({ usePlaceChoice }) => usePlaceChoice.getState())
    const { place } = mindOf(device)
    const may = allowed.get(place) ?? new Set()
    allowed.set(place, may)
    for (const person of othersOf(device))
      if (
        (choice.geoShare && device.does(({ isTicked }) => isTicked(choice, person.jid))) ||
        sharesWith(device, person)
      )
        may.add(person)
  }

  function moveTo(device: TestDevice, place: number): void {
    mindOf(device).place = place
    note(device)
    device.program.run(() => device.program.gps.moveTo(place))
  }
  for (const device of family.devices) {
    device.onStarted = () => moveTo(device, mindOf(device).place)
    device.onStarted()
  }

  const placeOf = (device: TestDevice, person: Person) =>
    device.does(({ useDomvaraPositions, isDomvaraPositionFresh }) =>
      useDomvaraPositions.getState().find((one) => one.jid === person.jid && isDomvaraPositionFresh(one)),
    )?.lat

  function look(): void {
    for (const device of family.devices) note(device)
    for (const device of family.devices.filter(({ isOpen }) => isOpen))
      for (const person of othersOf(device)) {
        const place = placeOf(device, person)
        if (place !== undefined && !allowed.get(place)?.has(device.person))
          lies.add(`${device.name} saw ${nameOf(person)} at ${place}, which nobody showed him`)
      }
  }

  function misplaced(device: TestDevice, person: Person): string[] {
    const showing = family
      .devicesOf(person)
      .filter((own) => (mindOf(own).shows && mindOf(own).seenBy.has(device.person)) || sharesWith(own, device.person))
    const place = placeOf(device, person)
    const who = `${device.name}: ${nameOf(person)}`
    if (place === undefined) return showing.length > 0 ? [`${who} isn’t seen`] : []
    if (showing.length === 0) return [`${who} is still seen`]
    return showing.some((own) => mindOf(own).place === place) ? [] : [`${who} is seen at ${place}, where he isn’t`]
  }

  /** What the open map of a chat tells wrong. */
  function mapFaults(device: TestDevice): string[] {
    const chat = chatOfMap(device)
    if (!chat) return []
    const pins = mapOn(device)!.pins.filter(({ mine, sharing, ts }) => !mine && sharing && Date.now() - ts < FRESH_MS)
    const sharing = family.devices.filter((other) => other.person !== device.person && sharesIn(other, chat))
    const isSeen = ({ person }: TestDevice) =>
      family.devicesOf(person).some((own) => pins.some(({ lat }) => lat === mindOf(own).place))
    return [
      ...pins
        .filter(({ lat }) => !sharing.some((other) => mindOf(other).place === lat))
        .map(({ name, lat }) => `${name} at ${lat}, where he isn’t`),
      ...sharing.filter((other) => !isSeen(other)).map(({ name }) => `not ${name}, who shares his GPS`),
    ].map((fault) => `${device.name} sees on the map of ${chat}: ${fault}`)
  }

  return {
    family,
    steps: {
      ...family.troubles,
      'shows the place': {
        often: 12,
        does: (device) => {
          mindOf(device).shows = true
          device.does(({ showPlace }) => showPlace())
          note(device)
        },
      },
      'hides the place': {
        often: 8,
        does: (device) => {
          for (const own of family.devicesOf(device.person)) mindOf(own).shows = false
          device.does(({ hidePlace }) => hidePlace())
        },
      },
      'hides it from': {
        often: 6,
        does: (device, { pick }) => {
          const person = pick(othersOf(device), nameOf)
          mindOf(device).seenBy.delete(person)
          device.does(({ hidePlaceFrom }) => hidePlaceFrom([person.jid]))
        },
      },
      'shows it to': {
        often: 6,
        does: (device, { pick }) => {
          const person = pick(othersOf(device), nameOf)
          mindOf(device).seenBy.add(person)
          device.does(({ showPlaceTo }) => showPlaceTo(person.jid))
          note(device)
        },
      },
      'opens the map of': {
        often: 8,
        does: (device, { pick }) => {
          const jid = family.jidOf(device, pick(family.chatsOf(device)))
          device.does(({ openGeoMap }) => openGeoMap(jid))
        },
      },
      'closes the map': { often: 3, does: (device) => device.does(({ closeGeoMap }) => closeGeoMap()) },
      'agrees to the map': {
        often: 12,
        may: (device) => Boolean(mapOn(device)?.pendingAsk),
        does: (device) => device.does(({ acceptGeoAsk }) => acceptGeoAsk()),
      },
      'shares its GPS there': {
        often: 12,
        may: (device) => Boolean(mapOn(device)?.open) && !mapOn(device)!.mySharing,
        does: async (device) => {
          device.does(({ setMyGeoSharing }) => void setMyGeoSharing(true).catch(() => {})) // he reads why
          await pass(500)
          note(device)
        },
      },
      'ends its GPS there': {
        often: 5,
        may: (device) => mapOn(device)?.mySharing === true,
        does: (device) => device.does(({ setMyGeoSharing }) => void setMyGeoSharing(false).catch(() => {})),
      },
      moves: { often: 15, does: (device) => moveTo(device, newPlace()) },
    },
    look,
    faults: () => [
      ...lies,
      ...family.devices.flatMap(mapFaults),
      ...family.devices.flatMap((device) => othersOf(device).flatMap((person) => misplaced(device, person))),
    ],
  }
}

lives('whoever shows his place is seen by those whom he ticked, and by nobody else', begin)
