import { loadRoomCalls } from '@/cabinmedia/meshDoor'
import { cabinVoiceMixer } from '@/cabinmedia/mixer/voiceMixer'
import { LiveVideo } from '@/callui/LiveVideo'
import { pressable } from '@/callui/press'
import { useMediaViewer } from '@/callui/viewer/useMediaViewer'

/** A member's camera, which a double click takes out into a window of its own. */
export function CabinCamera({ stream, nick }: { stream: MediaStream; nick: string }) {
  const viewer = useMediaViewer({
    title: 'Камера каюты',
    kind: 'camera',
    identity: stream,
    readConnection: async () => (await loadRoomCalls()).peekMediaDiagnostics(stream),
    readAudioElement: () => cabinVoiceMixer.peekAudioElement(nick),
  })
  const popOut = pressable('Камера в отдельное окно', undefined, viewer.open)
  return (
    <span
      className="cabin-camera"
      data-each-press
      onContextMenu={viewer.context}
      onDoubleClick={(event) => {
        event.stopPropagation()
        viewer.open()
      }}
    >
      <LiveVideo stream={stream} className="cabin-camera-picture" bind={viewer.bind} />
      <span
        {...popOut}
        className="cabin-camera-out"
        // The tile around it opens the member's menu.
        onClick={(event) => {
          event.stopPropagation()
          popOut.onClick()
        }}
        onDoubleClick={(event) => event.stopPropagation()}
        onKeyDown={(event) => {
          event.stopPropagation()
          popOut.onKeyDown(event)
        }}
      >
        ↗
      </span>
      {viewer.panel}
    </span>
  )
}
