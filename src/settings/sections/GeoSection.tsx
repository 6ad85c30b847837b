import { bareJid, localPart } from '@/core/jid'
import { isRosterContact } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { ProfileAvatar } from '@/look/avatars/ProfileAvatar'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { CheckRow } from '@/look/controls/Row'
import { SettingRow } from '@/look/controls/SettingRow'
import { hideElsewhere, useGeoShareStatus } from '@/media/location/liveSharing'
import { openDomvaraMap } from '@/media/map/peopleMap'
import { ShownElsewhere } from '@/media/map/ShownElsewhere'
import { useOwnSharerNames } from '@/media/map/useOwnSharerNames'
import { SettingSwitch } from '@/settings/dialog/SettingSwitch'

function Audience() {
  const contacts = useSession((session) => session.contacts)
  const denied = useSettings((settings) => settings.geoDeny)
  const people = contacts.filter(isRosterContact)
  if (people.length === 0)
    return <p className="settings-note">В списке пока никого. Когда появятся, им будет видно вас на карте.</p>
  const allow = (jid: string, allowed: boolean) => {
    const others = useSettings.getState().geoDeny.filter((entry) => bareJid(entry) !== jid)
    useSettings.getState().patch({ geoDeny: allowed ? others : [...others, jid] })
  }
  return (
    <div>
      {people.map(({ jid: address, name }) => {
        const jid = bareJid(address)
        const title = name || localPart(jid)
        return (
          <CheckRow
            key={jid}
            leading={<ProfileAvatar jid={jid} name={title} size={32} />}
            title={title}
            label={title}
            checked={!denied.some((entry) => bareJid(entry) === jid)}
            onChange={(allowed) => allow(jid, allowed)}
          />
        )
      })}
    </div>
  )
}

export function GeoSection() {
  const share = useSettings((settings) => settings.geoShare)
  const { fix, error } = useGeoShareStatus()
  const elsewhere = useOwnSharerNames()
  const state = !share ? 'выключен' : (error ?? (fix ? 'включён' : 'ждём тремзор'))
  return (
    <Card title="Карта">
      <SettingSwitch
        setting="geoShare"
        label="Делиться местом"
        hint="Выключено, пока вы сами не включите. Точку видят свои из списка ниже – снимите галочку у того, кому не надо – и все, кто с вами в каюте."
      />
      {!share && elsewhere.length > 0 && (
        <ShownElsewhere names={elsewhere} button={<Button onClick={hideElsewhere}>Скрыть моё место</Button>} />
      )}
      <SettingRow title="GPS" hint={state}>
        <span className={`settings-live${fix ? ' settings-live-on' : ''}`} />
      </SettingRow>
      <Audience />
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
