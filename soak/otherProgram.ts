import { domain, type Person } from '../space/server'
import type { Device } from './device'
import { newLinesOf } from './growingFile'
import { cameTrue, oneAtATime, until } from './waiting'
import type { World } from './world'

/** The room's member who uses profanity. It reads no archive, and has no queue for texts written offline. */
export interface OtherProgram {
  name: string
  enter(): Promise<void>
  /** Resolves once it writes for these devices too. */
  learn(devices: readonly Device[]): Promise<void>
  /** Answers the id of the text, unless it refused to send it. */
  write(text: string): Promise<string | undefined>
  /** Cuts its connection, and waits until it is back. */
  cut(): Promise<void>
  /** Lets the server end its session, once it has received all that came for it. */
  outlive(restart: () => Promise<void>): Promise<void>
  /**
   * Its texts of the room in the order shown, repeats too, and the ids of all that it received. What the room replayed
   * when it entered isn't among the texts, since it logs none of that: `replayed` has the ids of those that it opened.
   */
  read(): { texts: string[]; received: ReadonlySet<string>; replayed: ReadonlySet<string> }
}

/** @param readers the other people of the room */
export async function startOtherProgram(
  world: World,
  person: Person,
  room: string,
  readers: readonly string[],
): Promise<OtherProgram> {
  const profanity = await world.startProfanity(person)
  const { name } = person
  const newLines = newLinesOf(profanity.logFile)
  const sent: string[] = []
  const received = new Set<string>()
  const replayed = new Set<string>()
  let replaying: string | undefined
  /** What it has learnt since it last signed in; it forgets the device lists even when its session is resumed. */
  const nothing = () => ({ inRoom: false, lists: new Set<string>() })
  let learnt = nothing()
  let signIns = 0
  const keys = new Set<string>()
  /** What the room has told it; forgotten when it is thrown out. */
  const nothingOfRoom = () => ({ mayEncrypt: false, members: new Set<string>() })
  let ofRoom = nothingOfRoom()
  const inTurn = oneAtATime()

  function readLog(): void {
    for (const line of newLines()) {
      const [, way, id] = /(SENT|RECV): <message(?=[^>]*type="groupchat")[^>]* id="([^"]+)".*<payload/.exec(line) ?? []
      if (way === 'SENT' && !sent.includes(id!)) sent.push(id!) // on resuming it repeats what is in doubt
      if (way === 'RECV') received.add(id!)
      if (line.includes('RECV: <')) replaying = line.includes('<delay ') ? id : undefined
      if (replaying && line.includes('Store session for')) replayed.add(replaying)
      if (replaying && line.includes('cannot decrypt')) replayed.delete(replaying)
      if (line.includes('logged in successfully')) [signIns, learnt] = [signIns + 1, nothing()]
      if (/RECV: <presence.*code="110"/.test(line)) learnt.inRoom = !line.includes('type="unavailable"')
      if (/RECV: <presence.*type="unavailable".*code="110"/.test(line)) ofRoom = nothingOfRoom()
      if (/RECV: <iq.*muc_nonanonymous/.test(line)) ofRoom.mayEncrypt = true
      if (/RECV: <iq.*muc#admin/.test(line))
        for (const [, member] of line.matchAll(/ jid="(\w+)@/g)) ofRoom.members.add(member!)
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
  const hasKeysOf = (devices: readonly Device[]) => devices.every((device) => keys.has(device.id()!))

  /** It fetches the keys of a new device only when encryption is switched on anew. */
  async function startEncryption(devices: readonly Device[]): Promise<void> {
    profanity.types('/omemo end')
    profanity.types('/omemo start')
    await cameTrue(
      logShows(() => hasKeysOf(devices)),
      3000,
    )
  }

  const isIn = logShows(() => learnt.inRoom && ofRoom.mayEncrypt)
  const knowsReaders = logShows(() => readers.every((each) => ofRoom.members.has(each) && learnt.lists.has(each)))
  const cutLine = () => world.space.control('cut', `${name}@${domain}`)

  /** A server that stops may throw it out of the room; otherwise it returns by itself, and this changes nothing. */
  async function enter(): Promise<void> {
    profanity.types(`/join ${room}`)
    // Now and then a resumed session of its hears everything and is not heard, until it is resumed once more.
    if (!(await cameTrue(isIn, 30_000))) await comeBackAfter(cutLine)
    await until('profanity was in the room', isIn)
    profanity.types('/omemo start')
    await until('profanity knew whom to write for', knowsReaders)
  }

  async function comeBackAfter(loss: () => Promise<unknown>): Promise<void> {
    readLog()
    const before = signIns
    await loss()
    await until(
      'profanity came back',
      logShows(() => signIns > before),
    )
  }

  /** It has received all that came for it, and the room has returned its own texts. */
  async function catchUp(): Promise<void> {
    const owed = [...world.witness.roomTextsFor(name), ...sent]
    await cameTrue(
      logShows(() => owed.every((id) => received.has(id))),
      30_000,
    )
  }

  const interrupt = (loss: () => Promise<unknown>) => comeBackAfter(loss).then(enter)

  return {
    name,
    enter,
    async learn(devices) {
      for (let tries = 0; !hasKeysOf(devices); tries++) {
        if (tries === 60) throw new Error('Profanity never fetched the keys of a device')
        await inTurn(() => startEncryption(devices))
      }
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
    cut: () => inTurn(() => interrupt(cutLine)),
    outlive: (restart) => inTurn(() => catchUp().then(() => interrupt(restart))),
    read() {
      readLog()
      const texts = [...profanity.roomLog().matchAll(/^\S+ - [^:]+: (.*)$/gm)].map((match) => match[1]!)
      return { texts, received, replayed }
    },
  }
}
