import { callController } from '@/calls/lifecycle/callController'
import { useCallView } from '@/callui/callView'
import { type MediaViewer, useMediaViewer } from '@/callui/viewer/useMediaViewer'
import { voicePlayer } from '@/callui/window/remoteVoice'

const readConnection = () => callController.peekMediaDiagnostics()

/** The viewing controls of the peer's picture. */
export function useCallViewer(): MediaViewer {
  const identity = useCallView((view) => view.remote?.stream)
  const active = useCallView(({ call }) => call?.state === 'active' || call?.state === 'connecting')
  const source = { title: 'Видео звонка', kind: 'call' as const, identity, active }
  return useMediaViewer({ ...source, readConnection, readAudioElement: voicePlayer })
}
