import { useSettings } from '@/core/settings/settingsStore'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { SettingRow } from '@/look/controls/SettingRow'
import { Switch } from '@/look/controls/Switch'
import { useGeoShareStatus } from '@/media/location/liveSharing'
import { hidePlace, usePlaceChoice } from '@/media/location/placeChoice'
import { openDomvaraMap } from '@/media/map/peopleMap'
import { PlaceViewers, usePlaceSwitch } from '@/media/map/PlaceViewers'
import { ShownElsewhere } from '@/media/map/ShownElsewhere'
import { useOwnSharerNames } from '@/media/map/useOwnSharerNames'

export function GeoSection() {
  const { geoShare: share, geoSeenBy } = usePlaceChoice()
  const { change, question } = usePlaceSwitch()
  const { fix, error } = useGeoShareStatus()
  const elsewhere = useOwnSharerNames()
  const state = !share ? 'выключен' : (error ?? (fix ? 'включён' : 'ждём тремзор'))
  return (
    <Card title="Карта">
      <Switch
        label="Делиться местом"
        hint="Выключено, пока вы сами не включите. Точку видят те, кого вы отметите, и все, кто с вами в каюте."
        checked={share}
        onChange={change}
      />
      {question}
      {elsewhere.length > 0 && (
        <ShownElsewhere names={elsewhere} button={<Button onClick={hidePlace}>Скрыть моё место</Button>} />
      )}
      <SettingRow title="GPS" hint={state}>
        <span className={`settings-live${fix ? ' settings-live-on' : ''}`} />
      </SettingRow>
      {geoSeenBy && (
        <>
          <PlaceViewers />
          <p className="settings-note">Галочки действуют только на этом устройстве.</p>
        </>
      )}
      <Button
        icon="globe"
        onClick={() => {
          useSettings.getState().setOpen(false)
          openDomvaraMap()
        }}
      >
        Открыть карту
      </Button>
    </Card>
  )
}
