import { useEffect, useReducer, useState, useSyncExternalStore } from 'react'
import { cabinRoomPeople, cabinScreenState, onCabinScreenState } from '@/cabinmedia/state/cabinMediaState'
import { roomCallManager } from '@/cabinmedia/voice/roomCallManager'
import type { RoomCallSnapshot } from '@/cabinmedia/voice/roomCallSnapshot'
import {
  callRouteActionTitle,
  callRouteIcon,
  cycleCallRoute,
  getCallRouteState,
  isCallAudioSupported,
  onCallAudioChange,
} from '@/calls/sound/callRoute'
import { CallPip } from '@/callui/bar/CallPip'
import { CallButton } from '@/callui/CallButton'
import { GroupCallCard } from '@/callui/group/GroupCallCard'
import { groupCallPeople } from '@/callui/group/groupCallPeople'
import { useGroupCall } from '@/callui/group/groupCallView'
import { chatsBeside, leaveFocus, useMakeWay } from '@/callui/window/besideChats'
import { writeOn } from '@/chat/text/chatEvents'
import { useChatName } from '@/core/chatprefs/chatName'
import { useProfileLevel } from '@/callui/useProfileLevel'
import { userErrorText } from '@/core/errorText'
import { bareJid } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { detectPlatform } from '@/core/platform/detect'
import { useSettings } from '@/core/settings/settingsStore'
import { useSession } from '@/core/session/sessionStore'
import { Overlay } from '@/look/overlay/Overlay'
import { openNotifiedChat } from '@/xmpp/ports'

const shrink = (minimized: boolean) => {
  useGroupCall.setState({ minimized })
  if (minimized) writeOn()
}

/** As in a cabin, he is silent until he wants to be heard, also when he comes back. */
function switchMic(on: boolean): void {
  useSettings.getState().patch({ cabinMicMuted: !on })
  roomCallManager.setMicOn(on)
}

/** As beside a single person's name: whichever chat was open before, or whatever lay over it. */
function toChat(room: string): void {
  shrink(true)
  openNotifiedChat(room)
}

/** The two things that a call can always be asked for, in full and as a bar. */
export function GroupVoiceButtons({ micOn, small }: { micOn: boolean; small?: boolean }) {
  const [, drawAgain] = useReducer((times: number) => times + 1, 0)
  useEffect(() => onCallAudioChange(drawAgain), [])
  const { route, available } = getCallRouteState()
  const hasChoice = available.length > 1 || detectPlatform() === 'android'
  const [on, off] = small ? ['Вкл.', 'Выкл.'] : ['Включить', 'Выключить']
  return (
    <>
      <CallButton
        icon="mic"
        label={`${micOn ? off : on} микрофон`}
        off={!micOn}
        small={small}
        onClick={() => switchMic(!micOn)}
      />
      {isCallAudioSupported() && hasChoice && (
        <CallButton
          icon={callRouteIcon(route)}
          label={callRouteActionTitle()}
          pressed={route === 'speaker'}
          small={small}
          onClick={() => void cycleCallRoute()}
        />
      )}
    </>
  )
}

const leave = () => void roomCallManager.leave()

async function callPeopleIn(): Promise<void> {
  try {
    await roomCallManager.announceInChat()
    showToast('В чат группы ушло: начался групповой звонок')
  } catch (error) {
    showToast(userErrorText(error))
  }
}

/** The call of a group: in full, as a bar, or nothing while the user is in none. */
export function GroupCallOverlay() {
  const { call, minimized } = useGroupCall()
  return call && <OpenGroupCall call={call} minimized={minimized} />
}

function OpenGroupCall({ call, minimized }: { call: RoomCallSnapshot; minimized: boolean }) {
  const name = useChatName(call.room)
  const contacts = useSession((session) => session.contacts)
  const own = useSession(({ jid }) => bareJid(jid))
  const myLevel = useProfileLevel(own)
  useSyncExternalStore(onCabinScreenState, cabinScreenState) // who is muted
  const [reportOpen, setReportOpen] = useState(false)
  const toggleReport = () => setReportOpen(!reportOpen)
  useMakeWay(() => !minimized && shrink(true))
  if (minimized) {
    const talking = call.peers.filter(({ state }) => state === 'active').length + 1
    return (
      <CallPip title={`Звонок группы · ${talking}`} name={name}>
        <GroupVoiceButtons small micOn={call.micOn} />
        <CallButton small icon="fullscreen" label="Развернуть звонок" onClick={() => shrink(false)} />
        <CallButton small icon="phone-off" label="Выйти из звонка" tone="drop" onClick={leave} />
      </CallPip>
    )
  }
  const spares = chatsBeside()
  return (
    <Overlay
      modal
      spares={spares}
      unasked={spares !== undefined}
      onDismiss={(by) => by === 'back' && (reportOpen ? setReportOpen(false) : shrink(true))}
      firstFocus={(overlay) => overlay.querySelector<HTMLElement>('[role="dialog"]')}
    >
      <div
        className={`call-veil${spares ? ' call-beside' : ''}`}
        role="dialog"
        aria-modal
        aria-label={`Звонок группы, ${name}`}
        tabIndex={-1}
        onMouseDown={leaveFocus}
      >
        <GroupCallCard
          name={name}
          room={call.room}
          people={groupCallPeople(call, contacts, own, myLevel, cabinRoomPeople(call.room).people)}
          reportOpen={reportOpen}
          act={{ toggleReport, minimize: () => toChat(call.room), callIn: () => void callPeopleIn(), leave }}
          voice={<GroupVoiceButtons micOn={call.micOn} />}
        />
      </div>
    </Overlay>
  )
}
