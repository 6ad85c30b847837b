import { Icon } from '@/look/icons/Icon'
import { openGeoMap } from '@/media/location/geoLink'
import { useGeoSession } from '@/media/location/geoSession'
import { geoIcon } from '@/media/map/mapIcons'
import './widgets.css'

const MOST_ICONS = 3

/** The way back to the map that is shared with this chat; nothing while nobody uses it. */
export function GeoMiniButton({ peer }: { peer: string }) {
  const link = useGeoSession()
  const sharing = link?.pins.filter((pin) => pin.sharing) ?? []
  if (link?.peer !== peer || !(link.open || link.mySharing || sharing.length > 0)) return null
  return (
    <button
      type="button"
      className="geo-mini"
      title="Связь GPS"
      aria-label="Связь GPS"
      onClick={() => openGeoMap(peer)}
    >
      <Icon name="globe" size={18} />
      <span className="geo-mini-people">
        {sharing
          .slice(0, MOST_ICONS)
          .map(({ icon }) => geoIcon(icon).emoji)
          .join('')}
      </span>
    </button>
  )
}
