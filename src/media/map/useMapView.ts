import { useState } from 'react'
import {
  type MapView,
  middleOf,
  type Offset,
  pointAt,
  type Tile,
  viewAround,
  visibleTiles,
  zoomed,
} from '@/media/map/mapView'
import type { GeoPoint } from '@/media/map/mercator'

interface MapViewOptions {
  /** Where it starts, and the height to reckon with before the map is measured. */
  zoom: number
  height: number
  turn?: number
  /** The user's own point. */
  me: GeoPoint | undefined
  /** Everybody's. */
  all: readonly GeoPoint[]
  /** Where they meet: whoever looks at all sees it too. */
  goal?: GeoPoint | null
}

interface Shown {
  view: MapView
  /** Of the zoom before: they fill the map until the new ones are there. */
  formerTiles: readonly Tile[]
}

const MOSCOW = { lat: 55.75, lon: 37.62 }
const isSamePoint = (a: GeoPoint, b: GeoPoint) => a.lat === b.lat && a.lon === b.lon

/** What a map shows, and how the user changes it. It follows the people until the user moves it. */
export function useMapView({ zoom, height, turn = 0, me, all: people, goal }: MapViewOptions) {
  const [shown, setShown] = useState<Shown>({
    view: { zoom, center: MOSCOW, width: 420, height, turn },
    formerTiles: [],
  })
  const [follow, setFollow] = useState<'me' | 'all' | null>('all')
  const [isMeasured, setMeasured] = useState(false)
  const [peopleInView, setPeopleInView] = useState(0)
  const [goalInView, setGoalInView] = useState(goal)
  const view = { ...shown.view, turn }
  const all = goal ? [...people, goal] : people

  const change = (next: (view: MapView) => MapView) =>
    setShown(({ view: last, formerTiles }) => {
      const changed = next({ ...last, turn })
      return { view: changed, formerTiles: changed.zoom === last.zoom ? formerTiles : visibleTiles(last) }
    })
  const leave = (next: (view: MapView) => MapView) => {
    setFollow(null)
    change(next)
  }

  // While rendering, so that no frame shows people where they no longer are.
  const wanted = follow === 'me' ? me : follow === 'all' ? middleOf(all) : undefined
  if (follow === 'all' && (all.length !== peopleInView || (goal && goal !== goalInView))) {
    setPeopleInView(all.length)
    setGoalInView(goal)
    change((last) => viewAround(last, all))
  } else if (wanted && !isSamePoint(wanted, view.center)) change((last) => ({ ...last, center: wanted }))

  return {
    view,
    formerTiles: shown.formerTiles,
    follow,
    resize: (width: number, newHeight: number) => {
      change((last) => ({ ...last, width, height: newHeight }))
      if (isMeasured) return
      setMeasured(true)
      setPeopleInView(0) // whoever seemed to be in view may not be
    },
    followMe: () => setFollow('me'),
    followAll() {
      setFollow('all')
      setPeopleInView(0)
    },
    zoomBy: (steps: number) => change((last) => zoomed(last, steps)),
    zoomAt: (steps: number, offset: Offset) => leave((last) => zoomed(last, steps, offset)),
    pan: ({ x, y }: Offset) => leave((last) => ({ ...last, center: pointAt(last, { x: -x, y: -y }) })),
    /** Shows these points, and stays there. */
    show: (points: readonly GeoPoint[]) => leave((last) => viewAround(last, points)),
  }
}

export type MapControl = ReturnType<typeof useMapView>
