import { isFourDigitPin } from '@/cabins/catalog/sealedCatalog'
import { grantRoomAccess } from '@/cabins/invites/roomAccess'
import { inviteToRoom } from '@/cabins/invites/sendInvite'
import { confirmLeave } from '@/cabins/list/enterCabin'
import { knownCabins, nameCabins } from '@/cabins/list/knownCabins'
import { listAction } from '@/cabins/list/listAction'
import { type Asker, cabinSession } from '@/cabins/ports'
import { createMusicRoom } from '@/cabins/rooms/createCabinRoom'
import { perAccount } from '@/core/account/perAccount'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'

export interface NewCabin {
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

async function makeCabin(typedName: string, { pin, see = [], confirm }: NewCabin): Promise<string | null> {
  const { local, check } = listAction()
  const name = typedName.trim()
  if (!name) throw new Error('Укажите название каюты')
  if (!isFourDigitPin(pin)) throw new Error('Пинкод – 4 цифры')
  cabinSession.unlockMusicContext()
  if (!(await confirmLeave(confirm))) return null
  check()
  const room = await createMusicRoom(name, pin)
  check()
  nameCabins([{ jid: room, name }], () => true)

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
