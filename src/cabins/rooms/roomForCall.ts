import type { CallCabins } from '@/callui/ports'
import { inviteToRoom } from '@/cabins/invites/sendInvite'
import { whileRemoving } from '@/cabins/list/removeCabin'
import { cabinName } from '@/cabins/list/knownCabins'
import { cabinSession } from '@/cabins/ports'
import { createMusicRoom, destroyMusicRoom } from '@/cabins/rooms/createCabinRoom'
import { bareJid, isCabinRoom, sameBareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { fetchMucRoster } from '@/xmpp/rooms/roomMembers'

async function findCabinOf(name: string, people: readonly string[]): Promise<string | null> {
  const { contacts, jid: own } = useSession.getState()
  const inOrder = (jids: readonly string[]) => jids.map(bareJid).toSorted().join(' ')
  for (const { jid } of contacts) {
    if (!isCabinRoom(jid) || cabinName(jid) !== name) continue
    const members = await fetchMucRoster(jid)
    const isOurs = members.some((member) => sameBareJid(member.jid, own) && member.affiliation === 'owner')
    if (isOurs && inOrder(members.map((member) => member.jid)) === inOrder([bareJid(own), ...people])) return jid
  }
  return null
}

/** A call of two that gets more people goes on in a cabin. */
export const roomForCall: CallCabins = {
  findCabinOf,
  createMusicRoom,
  destroyMusicRoom: (room) => whileRemoving(room, () => destroyMusicRoom(room)),
  inviteToRoom: (room, name, account) => inviteToRoom(room, name, account),
  open: (room, name) => cabinSession.open(room, name),
  joinVoice: () => cabinSession.joinVoice({ listenOnly: useSettings.getState().cabinListenOnly }),
  snapshot: () => cabinSession.snapshot(),
}
