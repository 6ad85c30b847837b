import { openCabin } from '@/cabinmedia/ports'
import type { CallState } from '@/calls/lifecycle/callSession'
import { onCallEvent } from '@/calls/lifecycle/currentCall'
import { useGroupCall } from '@/callui/group/groupCallView'
import { showToast } from '@/core/notify/toast'
import { useSession } from '@/core/session/sessionStore'

/** Only then does a call take its user out of where he talks: others may ring in vain. */
export const takesOut = (state: CallState): boolean => state === 'proposing' || state === 'connecting'

/**
 * Tells of a place where the user could talk on, until he talks elsewhere: whoever still looks for his glasses finds the
 * way. `isOver`: nobody talks there any more. `onEnd`: the notice is true no longer, or he has closed it.
 */
export function offerWay(
  text: string,
  label: string,
  onClick: () => void,
  { isOver, onEnd }: { isOver?: () => boolean; onEnd?: () => void } = {},
): void {
  const [cabin, group] = [openCabin.room(), useGroupCall.getState().call?.room]
  const isElsewhere = (now: string | null | undefined, before: string | null | undefined) => now && now !== before
  showToast(text, {
    action: { label, onClick },
    until(end) {
      const look = () => {
        if (isElsewhere(openCabin.room(), cabin) || isElsewhere(useGroupCall.getState().call?.room, group)) end()
        else if (isOver?.()) end()
      }
      const undo = [
        openCabin.onChange(look),
        useGroupCall.subscribe(look),
        useSession.subscribe(look),
        onCallEvent((event) => event.type === 'state' && takesOut(event.session.state) && end()),
      ]
      return () => {
        undo.forEach((stop) => stop())
        onEnd?.()
      }
    },
  })
}
