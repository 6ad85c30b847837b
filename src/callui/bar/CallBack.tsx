import { callPerson } from '@/calls/engineDoor'
import { userErrorText } from '@/core/errorText'
import { showToast } from '@/core/notify/toast'
import { Button } from '@/look/controls/Button'
import { useBusy } from '@/look/controls/useBusy'

/** In the line of a call that found nobody. */
export function CallBack({ peer }: { peer: string }) {
  const [busy, watch] = useBusy()
  const call = () => watch(callPerson(peer)).catch((error: unknown) => showToast(userErrorText(error)))
  return (
    <Button small icon="phone" busy={busy} onClick={() => void call()}>
      Перезвонить
    </Button>
  )
}
