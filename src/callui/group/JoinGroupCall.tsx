import { useState } from 'react'
import { useGroupCall } from '@/callui/group/groupCallView'
import { errorText } from '@/core/errorText'
import { sameBareJid } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { IconButton } from '@/look/controls/IconButton'

/** In the header of a group's chat, while the user isn't in its call. */
export function JoinGroupCall({ room }: { room: string }) {
  const isIn = useGroupCall(({ call }) => sameBareJid(call?.room, room))
  const [busy, setBusy] = useState(false)
  const join = async () => {
    setBusy(true)
    try {
      const { toggleGroupCall } = await import('@/callui/group/followGroupCall')
      await toggleGroupCall(room)
    } catch (error) {
      showToast(errorText(error))
    } finally {
      setBusy(false)
    }
  }
  return !isIn && <IconButton icon="phone" label="Войти в звонок" disabled={busy} onClick={() => void join()} />
}
