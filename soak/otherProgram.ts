import { domain, type Person } from '../space/server'
import type { Device } from './device'
import { newLinesOf } from './growingFile'
import { cameTrue, oneAtATime, until } from './waiting'
import type { World } from './world'

/** The room's member who uses profanity. It reads no archive, and has no queue for texts written without a line. */
export interface OtherProgram {
  name: string
  enter(): Promise<void>
  /** Resolves once it writes for these devices too. */
  learn(devices: readonly Device[]): Promise<void>
  /** Answers the id of the text, unless it refused to send it. */
  write(text: string): Promise<string | undefined>
  /** Cuts its line, and waits until it is back. */
  cut(): Promise<void>
  /** Lets the server end its session, once it has received all that came for it. */
  outlive(restart: () => Promise<void>): Promise<void>
  /** Its texts of the room in the order shown, repeats too, and the ids of all that it received. */
  read(): { texts: string[]; received: ReadonlySet<string> }
}

export async function startOtherProgram(world: World, person: Person, room: string): Promise<OtherProgram> {
  const profanity = await world.startProfanity(person)
  const { name } = person
  const newLines = newLinesOf(profanity.logFile)
  const sent: string[] = []
  const received = new Set<string>()
  /** What it has learnt since it last signed in; it forgets the device lists even when its session is resumed. */
  const nothing = () => ({ inRoom: false, lists: new Set<string>() })
  let learnt = nothing()
  let signIns = 0
  const keys = new Set<string>()
  let known: readonly Device[] = []
  const inTurn = oneAtATime()

  function readLog(): void {
    for (const line of newLines()) {
      const [, way, id] = /(SENT|RECV): <message(?=[^>]*type="groupchat")[^>]* id="([^"]+)".*<payload/.exec(line) ?? []
      if (way === 'SENT') sent.push(id!)
      if (way === 'RECV') received.add(id!)
      if (line.includes('logged in successfully')) [signIns, learnt] = [signIns + 1, nothing()]
      if (/RECV: <presence.*code="110"/.test(line)) learnt.inRoom = !line.includes('type="unavailable"')
      const listOf = /RECV: <(?:iq|message)[^>]* from="(\w+)@.*axolotl\.devicelist"><item/.exec(line)?.[1]
      if (listOf) learnt.lists.add(listOf)
      const keysOf = /RECV: <iq.*axolotl\.bundles:(\d+)/.exec(line)?.[1]
      if (keysOf) keys.add(keysOf)
    }
  }
  const logShows = (holds: () => boolean) => () => {
    readLog()
    return holds()
  }
  const knowsAll = () =>
    until(
      'profanity knew every device',
      logShows(() => known.every((device) => keys.has(device.id()!) && learnt.lists.has(device.person))),
    )

  /** A server that stops may throw it out of the room; otherwise it returns by itself, and this changes nothing. */
  async function enter(): Promise<void> {
    profanity.types(`/join ${room}`)
    await until(
      'profanity was in the room',
      logShows(() => learnt.inRoom),
    )
    profanity.types('/omemo start')
    await knowsAll()
  }

  async function comeBackAfter(loss: () => Promise<unknown>): Promise<void> {
    readLog()
    const before = signIns
    await loss()
    await until(
      'profanity came back',
      logShows(() => signIns > before),
    )
    await enter()
  }

  return {
    name,
    enter,
    async learn(devices) {
      known = devices
      await knowsAll()
    },
    write: (text) =>
      inTurn(async () => {
        readLog()
        const before = sent.length
        profanity.types(text)
        await cameTrue(
          logShows(() => sent.length > before),
          20_000,
        )
        return sent[before]
      }),
    cut: () => inTurn(() => comeBackAfter(() => world.space.control('cut', `${name}@${domain}`))),
    outlive: (restart) =>
      inTurn(async () => {
        const owed = [...world.witness.roomTextsFor(name)]
        await cameTrue(
          logShows(() => owed.every((id) => received.has(id))),
          30_000,
        )
        await comeBackAfter(restart)
      }),
    read() {
      readLog()
      const texts = [...profanity.roomLog().matchAll(/^\S+ - [^:]+: (.*)$/gm)].map((match) => match[1]!)
      return { texts, received }
    },
  }
}
