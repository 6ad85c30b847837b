import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react'
import { MAP_TILE_SERVER } from '@/core/deployment'
import { useSettings } from '@/core/settings/settingsStore'
import { listenToMapGestures } from '@/media/map/mapGestures'
import { placeOnMap, pointAt, tileBox, tilePath, visibleTiles } from '@/media/map/mapView'
import { type GeoPoint, lonToTileX, latToTileY, TILE } from '@/media/map/mercator'
import type { MapControl } from '@/media/map/useMapView'
import './map.css'

export interface MapLine {
  kind: 'trail' | 'link' | 'meet' | 'route'
  points: readonly GeoPoint[]
}

interface TileMapProps {
  map: MapControl
  lines: readonly MapLine[]
  /** A tap that moved nothing. */
  onTap?: (point: GeoPoint) => void
  /** What stands on the map. */
  children: ReactNode
}

/** The pictures of the map, once the user agreed to fetch them. */
function Tiles({ map: { view, formerTiles } }: Pick<TileMapProps, 'map'>) {
  const [failed, setFailed] = useState(false)
  return (
    <>
      <div className="map-tiles" style={{ rotate: `${view.turn}deg` }}>
        {[...formerTiles, ...visibleTiles(view)].map((tile) => (
          <img
            key={`${tile.zoom}/${tile.column}/${tile.row}`}
            src={MAP_TILE_SERVER + tilePath(tile)}
            alt=""
            draggable={false}
            style={tileBox(view, tile)}
            onLoad={() => setFailed(false)}
            onError={({ currentTarget }) => {
              currentTarget.hidden = true // the grid instead of a broken picture
              setFailed(true)
            }}
          />
        ))}
      </div>
      {failed && <p className="map-failed">Подложка не загружается</p>}
    </>
  )
}

/** A map that is dragged, pinched and zoomed. Without pictures it shows a grid, so that one sees it move. */
export function TileMap({ map, lines, onTap, children }: TileMapProps) {
  const withTiles = useSettings((settings) => settings.geoMapTiles)
  const ref = useRef<HTMLDivElement>(null)
  const { view } = map

  const onPan = useEffectEvent(map.pan)
  const onZoom = useEffectEvent(map.zoomAt)
  const tapped = useEffectEvent((offset: { x: number; y: number }) => onTap?.(pointAt(view, offset)))
  const resize = useEffectEvent(map.resize)
  useEffect(() => {
    const element = ref.current
    if (!element) return
    const observer = new ResizeObserver(() => resize(element.clientWidth, element.clientHeight))
    observer.observe(element)
    const stop = listenToMapGestures(element, {
      onPan: (way) => onPan(way),
      onZoom: (steps, at) => onZoom(steps, at),
      onTap: (at) => tapped(at),
    })
    return () => {
      observer.disconnect()
      stop()
    }
  }, [])

  const origin = { x: lonToTileX(view.center.lon, view.zoom), y: latToTileY(view.center.lat, view.zoom) }
  const gridAt = `${view.width / 2 - (origin.x % 1) * TILE}px ${view.height / 2 - (origin.y % 1) * TILE}px`
  return (
    <div ref={ref} className="map">
      <div className="map-grid" style={{ backgroundPosition: gridAt, rotate: `${view.turn}deg` }} />
      {withTiles && <Tiles map={map} />}
      <svg className="map-lines" aria-hidden>
        {lines.map(({ kind, points }, index) => (
          <polyline
            key={index}
            className={`map-line-${kind}`}
            points={points
              .map((point) => placeOnMap(view, point))
              .map(({ left, top }) => `${left.toFixed(1)},${top.toFixed(1)}`)
              .join(' ')}
          />
        ))}
      </svg>
      {children}
    </div>
  )
}
