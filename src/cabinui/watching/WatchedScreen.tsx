/*
 * Plays one member's screen with its sound, and offers to enlarge it, silence it, move it to
 * another window or close it. Silence and size live in the watch, the volume in the cabin's screen
 * state, and effects carry both over to the video element. The same silence and volume functions
 * serve the buttons here and the viewer's own controls, so the two agree.
 */
import { useEffect, useState } from 'react'
import { loadRoomScreens } from '@/cabinmedia/meshDoor'
import { playMediaElement, releaseElementGain, setElementVolume } from '@/cabinmedia/screen/elementGain'
import { cabinScreenState, setScreenVolume } from '@/cabinmedia/state/cabinMediaState'
import { ScreenOwner } from '@/cabinui/watching/ScreenOwner'
import type { ScreenWatch, WatchView } from '@/cabinui/watching/screenWatch'
import { registerCallSink } from '@/calls/sound/callOutput'
import { LiveVideo } from '@/callui/LiveVideo'
import { useMediaViewer } from '@/callui/viewer/useMediaViewer'
import { IconButton } from '@/look/controls/IconButton'
import { Spinner } from '@/look/controls/Spinner'

interface WatchedScreenProps {
  stream: MediaStream
  /** Whose it is, in the user's words. */
  owner: string | null
  /** 0 to 2. */
  volume: number
  /** The user hears nothing of the cabin. */
  deafened: boolean
  watch: ScreenWatch
  view: WatchView
}

/** Another one when a track came, went or fell silent for good. */
const tracksOf = (stream: MediaStream) =>
  stream
    .getTracks()
    .map(({ kind, id, readyState }) => `${kind} ${id} ${readyState}`)
    .join()

/**
 * Touches only the muted flag, so the chosen volume is still there when the sound returns.
 */
function hush(video: HTMLVideoElement, silent: boolean): void {
  video.muted = silent
}

export function WatchedScreen({ stream, owner, volume, deafened, watch, view }: WatchedScreenProps) {
  const { expanded, silent } = view
  // Either reason is enough: undoing the user's deafness doesn't bring back a screen that he
  // silenced itself.
  const hushed = deafened || silent
  // A stream stays the same object while its tracks change, so the effects below depend on this
  // string to notice it.
  const tracks = tracksOf(stream)

  // The wish is recorded even while no video element is bound; the effect on silence applies it
  // later.
  const setSilence = (next: boolean) => {
    watch.setSilent(next)
    const video = viewer.ref.current
    if (!video) return
    // At volume 0 the sound would be switched on and still not be heard, so it goes back to 1, the
    // normal level.
    if (!next && cabinScreenState().volume === 0) setVolume(1)
    // Set at once and not left to the effect, so that the element is already unmuted when playing
    // is asked for below. A deafened cabin stays muted whatever was chosen here.
    hush(video, deafened || next)
    if (!next && !deafened) playMediaElement(video)
  }
  const setVolume = (next: number) => {
    if (viewer.ref.current) setElementVolume(viewer.ref.current, next)
    setScreenVolume(next)
  }
  const viewer = useMediaViewer({
    title: 'Экран каюты',
    kind: 'screen',
    identity: stream,
    active: true,
    onPresent: watch.retain,
    close: () => void watch.close(),
    viewerAudio: {
      // Read from the state at the moment of the call, so the viewer doesn't get the volume of an
      // older render.
      readVolume: () => cabinScreenState().volume,
      // Volume 0 counts as muted too, though the watch's own silence may be off.
      readMuted: () => hushed || cabinScreenState().volume === 0,
      setMuted: setSilence,
      setVolume,
      maxVolume: 2,
    },
    readConnection: async () => (await loadRoomScreens()).peekMediaDiagnostics(stream),
  })
  const { ref, detached } = viewer

  // Must stay before the two effects below: its cleanup releases the element's gain, and they
  // share its dependencies, so volume and silence are applied again after each new registration.
  useEffect(() => {
    const video = ref.current
    if (!video) return undefined
    const unregister = registerCallSink(video)
    playMediaElement(video)
    return () => {
      unregister()
      releaseElementGain(video)
    }
  }, [ref, stream, tracks])
  useEffect(() => {
    if (ref.current) setElementVolume(ref.current, volume)
  }, [ref, stream, tracks, volume])
  useEffect(() => {
    if (ref.current) hush(ref.current, hushed)
  }, [ref, stream, tracks, hushed])

  // The watch's expanding already ends the silence in the view; the second call also unmutes the
  // element, lifts a volume of 0 and starts playing.
  const enlarge = () => {
    watch.expand()
    setSilence(false)
  }
  const soundLabel = silent ? 'Включить звук демонстрации' : 'Выключить звук демонстрации'
  return (
    <article className="cabin-watched">
      <div ref={viewer.stageRef} className="cabin-watched-stage" onDoubleClick={viewer.onDoubleClick}>
        <LiveVideo stream={stream} className="cabin-watched-picture" bind={viewer.bind} />
        <Loading key={stream.id} video={ref} hidden={detached} />
        {!expanded && !detached && (
          <IconButton
            className="cabin-watched-enlarge"
            icon="fullscreen"
            label={`Развернуть экран ${owner ?? 'участника'}`}
            title="Развернуть демонстрацию"
            onClick={enlarge}
          />
        )}
        {viewer.toolbar}
        {viewer.panel}
      </div>
      <footer className="cabin-screen-foot">
        <ScreenOwner name={owner ?? 'Демонстрация'} />
        <IconButton
          icon={silent ? 'speaker-off' : 'speaker'}
          label={soundLabel}
          title={deafened ? 'Сначала включите звук каюты' : soundLabel}
          aria-pressed={!silent}
          disabled={deafened}
          onClick={() => setSilence(!silent)}
        />
        <IconButton
          icon={detached ? 'arrow-left' : 'window'}
          label={detached ? 'Вернуть демонстрацию в каюту' : 'Демонстрация в отдельном окне'}
          title={detached ? 'Вернуть в каюту' : 'В отдельное окно'}
          onClick={detached ? viewer.restore : viewer.open}
        />
        <IconButton
          icon={expanded ? 'arrow-down' : 'fullscreen'}
          label={expanded ? 'Свернуть демонстрацию' : 'Развернуть демонстрацию'}
          title={expanded ? 'Миниатюра' : 'Развернуть'}
          aria-expanded={expanded}
          onClick={expanded ? watch.collapse : enlarge}
        />
        <IconButton
          icon="close"
          label="Закрыть просмотр демонстрации"
          title="Закрыть просмотр"
          onClick={() => void watch.close()}
        />
      </footer>
    </article>
  )
}

/** Until the first picture is there. */
function Loading({ video, hidden }: { video: { current: HTMLVideoElement | null }; hidden: boolean }) {
  const [loaded, setLoaded] = useState(false)
  useEffect(() => {
    const element = video.current
    // A missing element counts as 0, which is below the needed state, so the notice stays.
    const look = () => setLoaded((element?.readyState ?? 0) >= HTMLMediaElement.HAVE_CURRENT_DATA)
    // The first picture may have come before the listener was there, and then no event would
    // follow.
    look()
    element?.addEventListener('loadeddata', look)
    return () => element?.removeEventListener('loadeddata', look)
  }, [video])
  // While the picture is in another window, there is nothing to wait for here.
  if (loaded || hidden) return null
  return (
    <p className="cabin-watched-loading" role="status">
      <Spinner /> Загружаем изображение…
    </p>
  )
}
