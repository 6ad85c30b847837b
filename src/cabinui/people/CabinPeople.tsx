import { useCallback, useState } from 'react'
import { isVoiceMutedByModerator } from '@/cabins/moderation/moderationState'
import { CabinTile, type MemberMenuPlace } from '@/cabinui/people/CabinTile'
import { cabinMemberMenuItems } from '@/cabinui/people/memberMenu'
import { PersonVolume } from '@/cabinui/people/PersonVolume'
import { tileState } from '@/cabinui/people/tileState'
import type { OpenCabin } from '@/cabinui/screen/useOpenCabin'
import { nameInRoom } from '@/core/chatprefs/chatName'
import { ofNick } from '@/core/ofNick'
import { useSettings } from '@/core/settings/settingsStore'
import { ContextMenu } from '@/look/menu/ContextMenu'

/** So many stand in one row of a usual window. */
const FEW = 4
/** More than three rows of two leave a phone no room for anything else. */
const MANY = 7
const sizeOf = (count: number) => (count <= FEW ? ' cabin-tiles-few' : count >= MANY ? ' cabin-tiles-many' : '')

interface CabinPeopleProps {
  cabin: OpenCabin
  /** Only those who can be seen in their cameras. */
  onlyFilmed: boolean
  showDevices: (jid: string, name: string) => void
  watchScreen: (nick: string) => void
}

/** Everybody in the cabin, and what one can do with each. */
export function CabinPeople({ cabin, onlyFilmed, showDevices, watchScreen }: CabinPeopleProps) {
  const { room, name, account, music, media } = cabin
  const callVolume = useSettings((settings) => settings.callVolume)
  const hideVideo = useSettings((settings) => settings.cabinHideVideo)
  const [menu, setMenu] = useState<MemberMenuPlace>()
  const toggleMenu = useCallback(
    (place: MemberMenuPlace) => setMenu((open) => (open?.nick === place.nick ? undefined : place)),
    [],
  )

  const around = {
    ...cabin,
    own: account,
    callVolume,
    isModerated: (jid: string) => isVoiceMutedByModerator(room, jid),
  }
  const tiles = music.members.map((member) => {
    const tile = tileState(member, around)
    const video = tile.camOn && !hideVideo ? ofNick(media.videos, member.nick) : undefined
    return { tile, video }
  })
  const shown = onlyFilmed ? tiles.filter(({ video }) => video) : tiles
  const chosen = music.members.find(({ nick }) => nick === menu?.nick)
  return (
    <>
      {shown.length > 0 && (
        <div className={`cabin-tiles${sizeOf(shown.length)}`} role="group" aria-label="Тремзоры разговора">
          {shown.map(({ tile, video }) => (
            <CabinTile key={tile.nick} tile={tile} video={video} onMenu={toggleMenu} />
          ))}
        </div>
      )}
      {menu && chosen && (
        <ContextMenu
          {...menu}
          header={!chosen.isMe && <PersonVolume member={chosen} name={nameInRoom(room, chosen.nick, chosen.jid)} />}
          items={cabinMemberMenuItems(chosen, {
            ...cabin,
            cabinName: name,
            hostsMusic: music.isDj,
            showDevices,
            watchScreen,
          })}
          onClose={() => setMenu(undefined)}
        />
      )}
    </>
  )
}
