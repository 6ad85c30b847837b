import type { ReactNode } from 'react'
import type { MapControl } from '@/media/map/useMapView'

/** Over the corner of a map. `children`: whom to follow. */
export const MapButtons = ({ map, children }: { map: MapControl; children: ReactNode }) => (
  <div className="map-buttons">
    <button type="button" aria-label="Приблизить" data-each-press onClick={() => map.zoomBy(1)}>
      +
    </button>
    <button type="button" aria-label="Отдалить" data-each-press onClick={() => map.zoomBy(-1)}>
      −
    </button>
    {children}
  </div>
)
