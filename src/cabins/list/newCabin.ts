import { isFourDigitPin } from '@/cabins/catalog/sealedCatalog'
import { grantRoomAccess } from '@/cabins/invites/roomAccess'
import { inviteToRoom } from '@/cabins/invites/sendInvite'
import { confirmLeave } from '@/cabins/list/enterCabin'
import { knownCabins, nameCabins } from '@/cabins/list/knownCabins'
import { listAction } from '@/cabins/list/listAction'
import type { DeviceSession } from '@/cabins/deviceSession'
import { type Asker, cabinSession } from '@/cabins/ports'
import { createMusicRoom } from '@/cabins/rooms/createCabinRoom'
import { perAccount } from '@/core/account/perAccount'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { captureSession } from '@/xmpp/client/captureSession'

interface NewCabin {
  pin: string
  /** Who may see it, beside the user. */
  see?: readonly string[]
  confirm?: Asker
}

/** Does it for one after the other; answers those with whom it worked. */
async function withEach(people: readonly string[], check: () => void, work: (person: string) => Promise<void>) {
  const reached: string[] = []
  for (const person of people) {
    try {
      await work(person)
      reached.push(person)
    } catch (error) {
      log.warn('room', 'somebody was not let into the new cabin', { person, error })
    }
    check()
  }
  return reached
}

/** Lets people into a cabin that is there, tells them so, and goes in. */
async function openNewCabin(
  room: string,
  name: string,
  { pin, see = [] }: NewCabin,
  { local, check }: DeviceSession,
): Promise<void> {
  check()
  const people = [...new Set(see.map(bareJid))].filter((jid) => jid !== '' && jid !== bareJid(local))
  const granted = await withEach(people, check, (person) => grantRoomAccess(room, person))
  const invited = await withEach(granted, check, (person) => inviteToRoom(room, name, person, pin, true))
  await cabinSession.open(room, name, pin)
  check()

  const [refused, unsent] = [people.length - granted.length, granted.length - invited.length]
  const failures = [
    refused && `Не выдан доступ: ${refused}.`,
    unsent && `Не отправлено защищённых приглашений: ${unsent}.`,
  ].filter(Boolean)
  if (failures.length > 0) showToast(`${failures.join(' ')} Проверьте список участников каюты и их устройства OMEMO.`)
}

async function makeCabin(typedName: string, cabin: NewCabin): Promise<string | null> {
  const action = listAction()
  const { sameAccount } = captureSession()
  const name = typedName.trim()
  if (!name) throw new Error('Укажите название каюты')
  if (!isFourDigitPin(cabin.pin)) throw new Error('Пинкод – 4 цифры')
  cabinSession.unlockMusicContext()
  if (!(await confirmLeave(cabin.confirm))) return null
  action.check()
  const room = await createMusicRoom(name, cabin.pin)
  nameCabins([{ jid: room, name }], () => true)
  try {
    await openNewCabin(room, name, cabin, action)
  } catch (error) {
    if (!sameAccount()) throw error
    // Whoever read that it failed would make a second one, and invite everybody again.
    log.warn('room', 'a new cabin did not open', { room, error })
    showToast(`Каюта «${name}» создана, но войти не удалось. Откройте её из списка и проверьте, кто её видит.`)
  }
  return room
}

const creation = perAccount((): { running?: Promise<string | null> } => ({}))

/**
 * Makes a cabin, invites people and goes in. Null when the user would rather stay where he is. Who asks again
 * meanwhile gets the same cabin: it takes seconds, and two presses must not make two.
 */
export function create(name: string, cabin: NewCabin): Promise<string | null> {
  const current = creation()
  current.running ??= makeCabin(name, cabin).finally(() => {
    current.running = undefined
    knownCabins.setState({ creating: false })
  })
  knownCabins.setState({ creating: true })
  return current.running
}
