import type { MusicRoomSnapshot } from '@/cabins/musicRoomSnapshot'
import { HandoverRequestActions } from '@/cabinui/tresic/HandoverRequests'
import { showTresicPanel, useTresicPanel } from '@/cabinui/tresic/tresicPanel'
import { nameInRoom } from '@/core/chatprefs/chatName'
import { Button } from '@/look/controls/Button'
import { Notice } from '@/look/controls/Notice'

/** Somebody asks the host for the music while its panel is closed. */
export function RequestBar({ music: { room, handoverRequests } }: { music: MusicRoomSnapshot }) {
  const { open } = useTresicPanel()
  const [nick, ...more] = handoverRequests
  if (!nick || open) return null
  return (
    <Notice icon="tre-dj" action={<HandoverRequestActions key={nick} nick={nick} />}>
      <strong>{nameInRoom(room ?? '', nick)}</strong> просит управление TREsic
      {more.length > 0 && (
        <Button small kind="plain" onClick={() => showTresicPanel(true)}>
          Ещё {more.length}
        </Button>
      )}
    </Notice>
  )
}
