import { useEffect, useEffectEvent, useLayoutEffect, useSyncExternalStore } from 'react'
import { loadRoomCalls, loadRoomScreens } from '@/cabinmedia/meshDoor'
import { cabinScreenState, onCabinScreenState } from '@/cabinmedia/state/cabinMediaState'
import { attempt } from '@/cabinui/attempt'
import { useCabinBar } from '@/cabinui/bar/barDoor'
import { HEARD_WHEN_COMPARED, useNewDeviceOwner } from '@/cabinui/people/newDevice'
import { useHoldToTalk } from '@/cabinui/screen/pushToTalk'
import { useCabinUnread } from '@/cabinui/useCabinUnread'
import { deafenButtonTitle, micButtonTitle } from '@/cabinui/voiceTitles'
import { cabinList } from '@/cabins/list/cabinList'
import { useCabinSnapshot } from '@/cabins/list/useCabinSnapshot'
import { cabinSession } from '@/cabins/ports'
import { RECIPIENT_REVIEW_NOTICE } from '@/cabins/voiceWaits'
import { chatName } from '@/core/chatprefs/chatName'
import { bareJid } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { useSession } from '@/core/session/sessionStore'
import { HEARD_WHEN_ALLOWED, useCabinGuests } from '@/crypto/screens/recipientsReview'
import { Badge } from '@/look/controls/Badge'
import { IconButton } from '@/look/controls/IconButton'
import './bar.css'

const useSharing = () => useSyncExternalStore(onCabinScreenState, () => cabinScreenState().sharing)
const useCamera = () => useSyncExternalStore(onCabinScreenState, () => cabinScreenState().self.cam)

const stopCamera = async () => (await loadRoomCalls()).setCamera(false)
const stopSharing = async () => (await loadRoomScreens()).stopSharing()

/** What whoever talks in a cabin needs wherever he looks. */
export function VoiceSwitches() {
  const micOn = useCabinSnapshot((cabins) => cabins.micOn)
  const deafened = useCabinSnapshot((cabins) => cabins.deafened)
  const ptt = useCabinSnapshot((cabins) => cabins.ptt && cabins.voice === 'on')
  const talk = useHoldToTalk(ptt)
  const heard = micOn && !deafened
  return (
    <>
      <IconButton
        icon={heard ? 'mic' : 'mic-off'}
        size={18}
        label={ptt ? 'Рация' : 'Микрофон'}
        title={micButtonTitle({ ptt, micOn })}
        aria-pressed={micOn}
        off={!heard}
        {...(talk ?? { onClick: () => cabinSession.setMicOn(!micOn) })}
      />
      <IconButton
        icon={deafened ? 'headphones-off' : 'headphones'}
        size={18}
        label="Звук каюты"
        title={deafenButtonTitle(deafened)}
        aria-pressed={!deafened}
        off={deafened}
        onClick={() => cabinSession.setDeafened(!deafened)}
      />
    </>
  )
}

/** On phones the bar needs room that pages, toasts and calls then leave free. */
function useRoomForBar(isOpen: boolean): void {
  useLayoutEffect(() => {
    if (!isOpen) return undefined
    const { dataset } = document.documentElement
    dataset.cabinCall = '1'
    return () => {
      delete dataset.cabinCall
    }
  }, [isOpen])
}

/** Whoever talks and looks at something else hears of people who wait for him. */
function useGuestToast(room: string, onOpenCabin: () => void): void {
  const account = useSession(({ jid }) => bareJid(jid))
  const guests = useCabinGuests(account, room)
  const newcomer = useNewDeviceOwner()
  const tell = useEffectEvent((text: string) => {
    const { voice } = useCabinSnapshot.getState()
    if (voice !== 'on' || useCabinBar.getState().atCabin) return
    showToast(text, { action: { label: 'Открыть каюту', onClick: onOpenCabin } })
  })
  useEffect(() => {
    if (guests) tell(`${guests}. ${HEARD_WHEN_ALLOWED}`)
  }, [guests])
  useEffect(() => {
    if (newcomer) tell(`Новое устройство: ${chatName(newcomer)}. ${HEARD_WHEN_COMPARED}`)
  }, [newcomer])
}

const UNHEARD = 'вас не слышно'

/** The open cabin at hand on every screen. */
export function CabinCallBar({ onOpenCabin }: { onOpenCabin: () => void }) {
  const isOpen = useCabinSnapshot((cabins) => cabins.current !== null)
  const name = useCabinSnapshot((cabins) => cabins.rows.find(({ here }) => here)?.name ?? 'Каюта')
  const inVoice = useCabinSnapshot((cabins) => cabins.voice !== 'off')
  const isBroken = useCabinSnapshot((cabins) => cabins.isVoiceBroken)
  // Only the cabin's screen asks him who may hear him.
  const isAsked = useCabinSnapshot((cabins) => cabins.voice === 'off' && cabins.notice === RECIPIENT_REVIEW_NOTICE)
  const isUnheard = isBroken || isAsked
  const sharing = useSharing()
  const camOn = useCamera()
  const room = useCabinSnapshot((cabins) => cabins.current ?? '')
  const unread = useCabinUnread(room)
  useRoomForBar(isOpen)
  useGuestToast(room, onOpenCabin)
  if (!isOpen) return null
  return (
    <div className="cabin-call" role="toolbar" aria-label="Каюта">
      <button
        type="button"
        className="cabin-call-name"
        title="Открыть каюту"
        aria-label={`Открыть каюту «${name}»${isUnheard ? `: ${UNHEARD}` : ''}`}
        aria-description={unread > 0 ? `непрочитанных: ${unread}` : undefined}
        data-live={(inVoice && !isBroken) || undefined}
        onClick={onOpenCabin}
      >
        <span className="ui-cut">{name}</span>
        {isUnheard && <b>{UNHEARD}</b>}
        <Badge count={unread} label="непрочитанных" />
      </button>
      {inVoice && <VoiceSwitches />}
      {camOn && (
        <IconButton
          icon="camera"
          size={18}
          label="Выключить камеру"
          title="Вас видят в каюте · Выключить камеру"
          className="cabin-call-camera"
          data-farewell
          onClick={() => attempt(stopCamera)}
        />
      )}
      {sharing && (
        <IconButton
          icon="screen-stop"
          size={18}
          label="Остановить показ экрана"
          title="Вы показываете экран · Стоп"
          data-farewell
          onClick={() => attempt(stopSharing)}
        />
      )}
      <IconButton
        icon="phone-off"
        size={18}
        label="Выйти из каюты"
        danger
        onClick={() => attempt(() => cabinList.leave())}
      />
    </div>
  )
}
