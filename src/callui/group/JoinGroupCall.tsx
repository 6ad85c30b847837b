import { useEffect, useState } from 'react'
import { ENDS_GROUP_CALL, useGroupCall } from '@/callui/group/groupCallView'
import { userErrorText } from '@/core/errorText'
import { sameBareJid } from '@/core/jid'
import { showFailure } from '@/core/notify/showFailure'
import { showToast } from '@/core/notify/toast'
import { loadPart } from '@/core/partMissing'
import { contactByJid } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { Button } from '@/look/controls/Button'
import { IconButton } from '@/look/controls/IconButton'

/** In the header of a group's chat, while the user isn't in its call. It stands out while somebody else is. */
export const JoinGroupCall = ({ room }: { room: string }) => <JoinButton key={room} room={room} />

function JoinButton({ room }: { room: string }) {
  const isIn = useGroupCall(({ call }) => sameBareJid(call?.room, room))
  const isGoing = useSession(({ contacts }) => Boolean(contactByJid(contacts, room)?.callNicks?.length))
  const [wish, setWish] = useState<AbortController>()
  // Whoever leaves the chat wants to be heard there no more.
  useEffect(() => () => wish?.abort(), [wish])
  const join = async () => {
    const begun = new AbortController()
    setWish(begun)
    try {
      const { enterGroupCall } = await loadPart(import('@/callui/group/followGroupCall'))
      await enterGroupCall(room, begun.signal)
    } catch (error) {
      if (!begun.signal.aborted) showFailure(error, userErrorText(error))
    } finally {
      setWish((last) => (last === begun ? undefined : last))
    }
  }
  const press = () => {
    if (wish) setWish(undefined)
    else if (useGroupCall.getState().call)
      showToast(ENDS_GROUP_CALL, { action: { label: 'Войти', onClick: () => void join() } })
    else void join()
  }
  if (isIn) return null
  const icon = wish ? 'phone-off' : 'phone'
  const label = wish ? 'Входим в звонок. Отменить' : 'Войти в звонок'
  // Entering takes a moment, and many press again meanwhile: only a new button, later, gives it up.
  return isGoing ? (
    <Button
      key={icon}
      small
      kind={wish ? 'danger' : 'filled'}
      icon={icon}
      aria-label={label}
      data-farewell
      onClick={press}
    >
      {wish ? 'Отменить' : label}
    </Button>
  ) : (
    <IconButton key={icon} icon={icon} danger={wish !== undefined} label={label} data-farewell onClick={press} />
  )
}
