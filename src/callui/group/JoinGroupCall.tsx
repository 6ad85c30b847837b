import { useGroupCall } from '@/callui/group/groupCallView'
import { userErrorText } from '@/core/errorText'
import { sameBareJid } from '@/core/jid'
import { showFailure } from '@/core/notify/showFailure'
import { IconButton } from '@/look/controls/IconButton'
import { loadPart } from '@/core/partMissing'
import { useBusy } from '@/look/controls/useBusy'

/** In the header of a group's chat, while the user isn't in its call. */
export function JoinGroupCall({ room }: { room: string }) {
  const isIn = useGroupCall(({ call }) => sameBareJid(call?.room, room))
  const [busy, watch] = useBusy()
  const join = async () => {
    try {
      const { enterGroupCall } = await loadPart(import('@/callui/group/followGroupCall'))
      await enterGroupCall(room)
    } catch (error) {
      showFailure(error, userErrorText(error))
    }
  }
  return !isIn && <IconButton icon="phone" label="Войти в звонок" disabled={busy} onClick={() => void watch(join())} />
}
