import { rememberRoom, roomPin } from '@/cabins/catalog/roomCatalog'
import { isFourDigitPin } from '@/cabins/catalog/sealedCatalog'
import type { DeviceSession } from '@/cabins/deviceSession'
import { noteDeclined, openDoor } from '@/cabins/list/closedDoors'
import { cabinName, knownCabins } from '@/cabins/list/knownCabins'
import { listAction } from '@/cabins/list/listAction'
import { refreshCircles } from '@/cabins/list/refreshCabins'
import { type Asker, cabinSession } from '@/cabins/ports'
import { CabinEntryError, refusalText } from '@/cabins/rooms/cabinRooms'
import { fetchCircleCabinAccess, fetchPrivateCabins } from '@/cabins/service/serviceCabins'
import { confirmAction } from '@/core/ask/confirm'
import { openPromptDialog } from '@/core/ask/prompt'
import { perAccount } from '@/core/account/perAccount'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { showFailure } from '@/core/notify/showFailure'
import { showToast } from '@/core/notify/toast'
import { requestGeneration } from '@/core/requestGeneration'
import { useSettings } from '@/core/settings/settingsStore'
import { captureSession } from '@/xmpp/client/captureSession'
import { leaveMuc } from '@/xmpp/rooms/joinRoom'
import { isCircleCabin } from '@/xmpp/rooms/roomJid'

/** Whether the user may go elsewhere: from some cabins he doesn't leave without a question. */
export async function confirmLeave(ask: Asker = confirmAction): Promise<boolean> {
  const question = cabinSession.leaveQuestion()
  return question === null || ask(question)
}

async function demandCircle(room: string, action: DeviceSession): Promise<void> {
  if (knownCabins.getState().circles.has(room)) return
  const isKnown = await refreshCircles(action)
  action.check()
  if (!isKnown) throw new Error('Не удалось проверить доступ к каюте круга')
  if (!knownCabins.getState().circles.has(room)) throw new Error('Каюта круга больше не доступна')
}

/** The cabin is open already: its voice is what the user wants. */
async function enterVoice(room: string, ask: Asker, check: () => void): Promise<boolean> {
  if (cabinSession.snapshot().voice !== 'off') return true
  const question = cabinSession.joinVoiceQuestion()
  if (question !== null && !(await ask(question))) return false
  check()
  if (isCircleCabin(room)) await fetchCircleCabinAccess(room)
  check()
  if (cabinSession.snapshot().room !== room) throw new Error('Каюта сменилась – нажмите «Войти» снова')
  await cabinSession.joinVoice({ listenOnly: useSettings.getState().cabinListenOnly }) // says itself what it waits for
  return true
}

async function demandAccess(room: string, wasListed: boolean): Promise<void> {
  if (isCircleCabin(room)) await fetchCircleCabinAccess(room)
  else if (wasListed) {
    const listed = await fetchPrivateCabins().catch(() => null) // the cabin itself knows whom it lets in
    if (listed && !listed.has(room)) throw new Error('Каюта больше не доступна')
  }
}

/** Asks for the cabin's PIN, and goes in with it. */
export function askForPin(room: string, initial?: string): void {
  const { sameAccount } = captureSession()
  const name = cabinName(room)
  const enterWith = async (pin: string) => {
    try {
      await rememberRoom(room, name, undefined, pin).catch((error: unknown) =>
        log.warn('room', 'catalog save failed', { error }),
      )
      if (sameAccount()) await join(room)
    } catch (error) {
      if (sameAccount()) showFailure(error)
    }
  }
  openPromptDialog({
    title: `Пинкод каюты «${name}»`,
    initial,
    placeholder: '4 цифры',
    submitLabel: 'Войти',
    onSubmit(typed) {
      if (!sameAccount()) return
      if (isFourDigitPin(typed)) return void enterWith(typed)
      showToast('Пинкод – 4 цифры')
      askForPin(room, typed)
    },
  })
}

async function enter(room: string, ask: Asker, isWanted: () => boolean): Promise<boolean> {
  const action = listAction()
  const check = () => {
    action.check()
    if (!isWanted()) throw new Error('Another cabin was pressed')
  }
  const wasListed = knownCabins.getState().privateRooms.has(room) // it may be removed while the user is asked
  cabinSession.unlockMusicContext()
  if (isCircleCabin(room)) await demandCircle(room, action)
  check()
  const isHere = cabinSession.snapshot().room === room
  if (isHere && !cabinSession.isClosing()) return enterVoice(room, ask, check)

  const pin = await roomPin(room)
  check()
  if (!isHere && !(await confirmLeave(ask))) return false
  check()
  await demandAccess(room, wasListed)
  check()
  openDoor(room)
  const name = cabinName(room)
  try {
    await cabinSession.open(room, name, pin)
  } catch (error) {
    check()
    if (!(error instanceof CabinEntryError)) throw error
    if (error.reason === 'pin') askForPin(room)
    else showToast(error.reason ? refusalText(name, error.reason) : error.message)
    return false
  }
  check()
  return true
}

const entries = perAccount(() => new Map<string, Promise<boolean>>())
/** Whoever presses another cabin has turned away from the one before, and reads nothing of it any more. */
const presses = requestGeneration()
const showEntering = () => knownCabins.setState({ entering: new Set(entries().keys()) })

/** Goes into the cabin, or into its voice when it is open already. False when the user or the cabin declined. */
export function join(jid: string, ask: Asker = confirmAction): Promise<boolean> {
  const room = bareJid(jid)
  const running = entries()
  const same = running.get(room)
  if (same) return same
  running.clear()
  const isWanted = presses.begin()
  const entry = enter(room, ask, isWanted)
    .catch((error: unknown) => {
      if (isWanted()) throw error
      return false
    })
    .finally(() => {
      if (running.get(room) === entry) running.delete(room)
      showEntering()
    })
  running.set(room, entry)
  showEntering()
  return entry
}

/** The user presses the cabin where he is: another one that he has pressed before was a mistake. */
export async function stayIn(jid: string): Promise<void> {
  if (cabinSession.isClosing()) await join(jid)
  else {
    presses.retire()
    entries().clear()
    showEntering()
  }
}

/** The user saw who is inside, and turns around at the door. */
export async function declineEntry(jid: string): Promise<boolean> {
  const { check } = listAction()
  const room = bareJid(jid)
  if (cabinSession.snapshot().room !== room) return false
  noteDeclined(room)
  await leaveMuc(room)
  check()
  if (cabinSession.snapshot().room !== room) return true
  return cabinSession.leaveCabin(() => Promise.resolve(true))
}
