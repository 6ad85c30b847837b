import { useState } from 'react'
import { tellCallsMissing } from '@/calls/engineDoor'
import { useGroupCall } from '@/callui/group/groupCallView'
import { userErrorText } from '@/core/errorText'
import { sameBareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { showFailure } from '@/core/notify/showFailure'
import { IconButton } from '@/look/controls/IconButton'

/** In the header of a group's chat, while the user isn't in its call. */
export function JoinGroupCall({ room }: { room: string }) {
  const isIn = useGroupCall(({ call }) => sameBareJid(call?.room, room))
  const [busy, setBusy] = useState(false)
  const join = async () => {
    setBusy(true)
    try {
      const loaded = await import('@/callui/group/followGroupCall').catch((error: unknown) =>
        log.error('call', 'group calls did not load', error),
      )
      if (loaded) await loaded.toggleGroupCall(room)
      else tellCallsMissing()
    } catch (error) {
      showFailure(error, userErrorText(error))
    } finally {
      setBusy(false)
    }
  }
  return !isIn && <IconButton icon="phone" label="Войти в звонок" disabled={busy} onClick={() => void join()} />
}
