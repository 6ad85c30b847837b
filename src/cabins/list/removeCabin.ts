import { destroyCabinAsHead, spaceRole } from '@/cabins/head/headRequests'
import { isSpaceHeadUnlocked } from '@/cabins/head/masterPassword'
import { forgetCabin } from '@/cabins/list/forgetCabin'
import { cabinName } from '@/cabins/list/knownCabins'
import { listAction } from '@/cabins/list/listAction'
import { type Asker, cabinSession } from '@/cabins/ports'
import { destroyMusicRoom } from '@/cabins/rooms/createCabinRoom'
import { perAccount } from '@/core/account/perAccount'
import { confirmAction } from '@/core/ask/confirm'
import { errorText } from '@/core/errorText'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { isCircleCabin } from '@/xmpp/rooms/roomJid'
import { myMucAffiliation } from '@/xmpp/rooms/roomState'

const NEWS_MS = 10_000

const removing = perAccount(() => new Set<string>())

/** This program removes it: that the room is gone is no news. */
export const isRemoving = (room: string): boolean => removing().has(room)

export async function whileRemoving(room: string, work: () => Promise<void>): Promise<void> {
  const rooms = removing()
  rooms.add(room)
  try {
    await work()
  } finally {
    setTimeout(() => rooms.delete(room), NEWS_MS)
  }
}

const askToRemove: Asker = (question) => confirmAction(question, 'Удалить', { danger: true })

/** What the head of the space can do something about. */
const isForHead = (text: string) =>
  ['мастер-парол', 'нет сети', 'кают', 'сервер не'].some((known) => text.toLowerCase().includes(known))

/** Removes the cabin for everybody. False when the user thought better of it. */
export async function remove(jid: string, ask: Asker = askToRemove): Promise<boolean> {
  const { check } = listAction()
  const room = bareJid(jid)
  if (isCircleCabin(room)) throw new Error('Доступ к каюте круга меняется в админке')
  const role = spaceRole(myMucAffiliation(room) === 'owner', isSpaceHeadUnlocked())
  if (role === 'denied') throw new Error('Удалить каюту может её создатель или глава пространства')
  if (!(await ask(`Удалить каюту «${cabinName(room)}» у всех? Вернуть нельзя.`))) return false
  check()
  await whileRemoving(room, async () => {
    try {
      if (cabinSession.snapshot().room === room) await cabinSession.leaveCabin(() => Promise.resolve(true))
      check()
      if (role === 'owner') await destroyMusicRoom(room, 'Каюту удалил создатель')
      else await destroyCabinAsHead(room)
      check()
      cabinSession.dropHostedMusic(room)
      await forgetCabin(room)
    } catch (error) {
      check()
      if (role === 'head' && isForHead(errorText(error))) throw error
      log.warn('room', 'cabin delete failed', { error })
      throw new Error('Не удалось удалить каюту. Попробуйте ещё раз.', { cause: error })
    }
  })
  showToast('Каюта удалена')
  return true
}
