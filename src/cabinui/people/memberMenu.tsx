import { cabinVoiceMixer } from '@/cabinmedia/mixer/voiceMixer'
import { inviteContactToCabin } from '@/cabins/invites/inviteContact'
import { BELONGING, MODERATORS } from '@/cabins/invites/inviteTrust'
import { type CabinModerationState, isVoiceMutedByModerator } from '@/cabins/moderation/moderationState'
import { setCabinVoiceMuted } from '@/cabins/moderation/watchModeration'
import type { CabinVoice, MusicMember } from '@/cabins/musicRoomSnapshot'
import { attempt } from '@/cabinui/attempt'
import { kickFromCabin, openOccupantChat } from '@/cabinui/people/memberActions'
import { memberJid } from '@/cabinui/people/tileState'
import { callPerson } from '@/calls/engineDoor'
import { nameInRoom } from '@/core/chatprefs/chatName'
import { showToast } from '@/core/notify/toast'
import type { Contact } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'
import { copyText } from '@/core/window/copyText'
import type { ContextMenuItem } from '@/look/menu/ContextMenu'
import { loadMusicEngine } from '@/music/door'

export interface MemberMenuAround {
  room: string
  cabinName: string
  cabin: Contact | undefined
  voice: CabinVoice
  /** The user's own, in the room. */
  affiliation: string
  /** The user knows the master password. */
  isHead: boolean
  /** Of this room. */
  moderation: Pick<CabinModerationState, 'status' | 'compatible'> | null
  sharers: readonly string[]
  /** The user plays the cabin's music. */
  hostsMusic: boolean
  showDevices: (jid: string, name: string) => void
  watchScreen: (nick: string) => void
}

/** What the user can do to or with another member. */
export function cabinMemberMenuItems(member: MusicMember, around: MemberMenuAround): ContextMenuItem[] {
  const { room, cabinName, voice, affiliation, isHead, moderation, sharers } = around
  const { nick, muted, inVoice } = member
  if (member.isMe) return [{ id: 'none', label: 'Это вы', disabled: true, onClick() {} }]
  const jid = memberJid(member, around.cabin)
  const name = nameInRoom(room, nick, jid)
  const isModerated = jid !== '' && isVoiceMutedByModerator(room, jid)
  const canModerate = jid !== '' && moderation?.status === 'ready'

  const items: (ContextMenuItem | false)[] = [
    {
      id: 'mute',
      icon: muted ? 'speaker' : 'speaker-off',
      label: muted ? 'Снова слышать' : 'Заглушить у себя',
      onClick: () => cabinVoiceMixer.setUserPrefs(nick, { muted: !muted }),
    },
    { id: 'write', icon: 'chat', label: 'Написать', disabled: !jid, onClick: () => openOccupantChat(jid, nick) },
    jid !== '' && {
      id: 'omemo',
      icon: 'lock',
      label: 'Проверить устройства OMEMO',
      // Somebody else may have taken the nick since the menu opened.
      onClick() {
        if (useSession.getState().resolveMucOccupantJid(room, nick) === jid) around.showDevices(jid, name)
      },
    },
    {
      id: 'summon',
      icon: 'send',
      label: 'Позвать',
      disabled: !jid || !BELONGING.includes(affiliation),
      onClick: () =>
        attempt(async () => {
          await inviteContactToCabin(room, cabinName, jid)
          showToast(`${name}: позвали в каюту`)
        }),
    },
    {
      id: 'call',
      icon: 'phone',
      label:
        voice === 'off' ? (
          'Позвонить'
        ) : (
          <span title="Сначала выйдите из голоса каюты">Позвонить – после голоса каюты</span>
        ),
      disabled: !jid || voice !== 'off',
      onClick: () => attempt(() => callPerson(jid)),
    },
    { id: 'copy', icon: 'copy', label: 'Скопировать имя', onClick: () => void copyText(nick, 'Имя скопировано') },
    isHead &&
      inVoice && {
        id: 'mute-all',
        icon: isModerated ? 'mic' : 'mic-off',
        label: isModerated ? 'Вернуть микрофон пользователя для всех' : 'Заглушить у всех',
        disabled: !canModerate || (!isModerated && !moderation?.compatible),
        onClick: () =>
          attempt(async () => {
            await setCabinVoiceMuted(room, nick, jid, !isModerated)
            showToast(
              isModerated
                ? `${name}: ограничение снято; микрофон включает сам пользователь`
                : `${name}: микрофон ограничен главой пространства`,
            )
          }),
      },
    MODERATORS.includes(affiliation) && {
      id: 'kick',
      icon: 'phone-off',
      label: 'Убрать из каюты',
      onClick: () =>
        attempt(async () => {
          await kickFromCabin(room, nick)
          showToast(`${name} убран из каюты`)
        }),
    },
    sharers.includes(nick) && {
      id: 'watch',
      icon: 'screen-share',
      label: 'Смотреть экран',
      onClick: () => around.watchScreen(nick),
    },
    around.hostsMusic &&
      inVoice && {
        id: 'handover',
        icon: 'music',
        label: 'Передать TREsic',
        onClick: () => attempt(async () => (await loadMusicEngine()).controls.handOver(nick)),
      },
  ]
  return items.filter((item) => item !== false)
}
