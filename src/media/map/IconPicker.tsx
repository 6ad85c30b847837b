import { GeoEmoji } from '@/media/map/MapPin'
import { geoIcons } from '@/media/map/mapIcons'

/** Every icon that one can be on the map. */
export const IconPicker = ({ chosen, onChoose }: { chosen: string; onChoose: (id: string) => void }) => (
  <div className="geo-icons">
    {geoIcons.map(({ id, label, ours }) => (
      <button
        key={id}
        type="button"
        className={ours ? 'geo-icon-ours' : undefined}
        title={label}
        aria-label={label}
        aria-pressed={id === chosen}
        onClick={() => onChoose(id)}
      >
        <GeoEmoji icon={id} />
      </button>
    ))}
  </div>
)
