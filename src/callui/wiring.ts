import { besideCallEngine } from '@/calls/ports'
import { CallBack } from '@/callui/bar/CallBack'
import { CallPipDock } from '@/callui/bar/CallPipDock'
import { ChatCallButtons } from '@/callui/bar/ChatCallButtons'
import { loadCallWindow } from '@/callui/callScreens'
import { useGroupCall } from '@/callui/group/groupCallView'
import { JoinGroupCall } from '@/callui/group/JoinGroupCall'
import { callForm, useCallView } from '@/callui/callView'
import { chatPlaces, useCardOverChat } from '@/chat/ports'

/** Plugs the call screens into the rest. */
export function wireCallScreens(): void {
  chatPlaces.CallButtons.connect(ChatCallButtons)
  chatPlaces.CallBack.connect(CallBack)
  chatPlaces.GroupCallButton.connect(JoinGroupCall)
  chatPlaces.CallDock.connect(CallPipDock)
  useCardOverChat.connect(() => {
    const group = useGroupCall(({ call, minimized }) => (minimized ? undefined : call?.room))
    return useCallView((view) => (callForm(view) === 'card' ? view.call?.peerJid : undefined)) ?? group
  })
  besideCallEngine.join(loadCallWindow)
}
