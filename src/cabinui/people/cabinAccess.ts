import { useState } from 'react'
import { roomPin } from '@/cabins/catalog/roomCatalog'
import { grantRoomAccess, revokeRoomAccess } from '@/cabins/invites/roomAccess'
import { inviteToRoom } from '@/cabins/invites/sendInvite'
import { fetchPrivateCabins } from '@/cabins/service/serviceCabins'
import { reportTresicError } from '@/cabinui/reportTresicError'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import type { Contact } from '@/core/session/contact'
import { isCircleCabin } from '@/xmpp/rooms/roomJid'
import { fetchMucRoster } from '@/xmpp/rooms/roomMembers'

/** Lets somebody in and tells him; answers what the user should read. */
async function grant(room: string, cabinName: string, jid: string, name: string): Promise<string> {
  const [pin, privateCabins] = await Promise.all([roomPin(room), fetchPrivateCabins().catch(() => null)])
  const isListed = privateCabins?.has(bareJid(room)) ?? false
  if (isListed) await grantRoomAccess(room, jid)
  try {
    await inviteToRoom(room, cabinName, jid, pin, isListed)
  } catch (error) {
    if (!isListed) throw error
    // He is a member all the same, and the service shows him the cabin.
    log.warn('room', 'invitation failed', { error })
    return `Доступ открыт для ${name}. Не удалось отправить название каюты защищённым приглашением.`
  }
  return `Доступ открыт: ${name}`
}

/** Who sees a cabin, and how its creator changes that. */
export function useCabinAccess(cabin: Contact | undefined, room: string, cabinName: string) {
  const [overrides, setOverrides] = useState<ReadonlyMap<string, boolean>>(new Map())
  const [busy, setBusy] = useState<string>()

  const override = (jid: string, granted?: boolean) =>
    setOverrides((known) => {
      const others = [...known].filter(([other]) => other !== jid)
      return new Map(granted === undefined ? others : [...others, [jid, granted]])
    })

  const members = (cabin?.mucMembers ?? []).filter(({ affiliation }) => !['none', 'outcast'].includes(affiliation))
  const granted = new Set(members.map(({ jid }) => bareJid(jid)))
  for (const [jid, isGranted] of overrides) {
    if (isGranted) granted.add(jid)
    else granted.delete(jid)
  }

  /** Shown at once, and taken back when it fails. */
  async function toggle(jid: string, wanted: boolean, name: string): Promise<void> {
    if (!room || isCircleCabin(room)) return
    setBusy(jid)
    override(jid, wanted)
    try {
      if (wanted) showToast(await grant(room, cabinName, jid, name))
      else {
        await revokeRoomAccess(room, jid)
        showToast(`Доступ снят: ${name}`)
      }
      await fetchMucRoster(room)
    } catch (error) {
      override(jid)
      reportTresicError(error)
    } finally {
      setBusy(undefined)
    }
  }

  return { granted, busy, toggle }
}
