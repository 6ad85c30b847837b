import { useSettings } from '@/core/settings/settingsStore'
import { Button } from '@/look/controls/Button'

const COPYRIGHT_URL = 'https://www.openstreetmap.org/copyright'

/** The map's pictures tell their server where the user looks: he decides. */
export function TileConsent({ title, text }: { title: string; text: string }) {
  const agreed = useSettings((settings) => settings.geoMapTiles)
  const agree = (geoMapTiles: boolean) => useSettings.getState().patch({ geoMapTiles })
  return agreed ? (
    <div className="map-credits">
      <button type="button" onClick={() => agree(false)}>
        Скрыть подложку
      </button>
      <a href={COPYRIGHT_URL} target="_blank" rel="noreferrer">
        © OpenStreetMap
      </a>
    </div>
  ) : (
    <section className="map-consent" aria-label={title}>
      <strong>{title}</strong>
      <Button onClick={() => agree(true)}>Показать подложку</Button>
      <p>{text}</p>
    </section>
  )
}
