import { bareJid, localPart } from '@/core/jid'
import { isRosterContact } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { ProfileAvatar } from '@/look/avatars/ProfileAvatar'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { Notice } from '@/look/controls/Notice'
import { CheckRow } from '@/look/controls/Row'
import { SettingRow } from '@/look/controls/SettingRow'
import { hidePlaceFrom, isDecidedHereAlone, useIsUninformed } from '@/media/location/hiddenFrom'
import { hideElsewhere, isAudienceChosen, useGeoShareStatus } from '@/media/location/liveSharing'
import { ownSharersTo, useOwnSharers } from '@/media/location/ownDevices'
import { openDomvaraMap } from '@/media/map/peopleMap'
import { ShownElsewhere } from '@/media/map/ShownElsewhere'
import { useNow } from '@/media/map/useNow'
import { useOwnSharerNames } from '@/media/map/useOwnSharerNames'
import { SettingSwitch } from '@/settings/dialog/SettingSwitch'

/** What another own device does isn't known here until it has had its time, or there is a connection to it. */
function Audience() {
  const contacts = useSession((session) => session.contacts)
  const isOffline = useSession(({ conn }) => conn !== 'online')
  const denied = useSettings((settings) => settings.geoDeny).map(bareJid)
  const seenBy = useSettings((settings) => settings.geoSeenBy)
  const isUninformed = useIsUninformed(({ yes }) => yes)
  const sharers = useOwnSharers()
  const now = useNow()
  const people = contacts.filter(isRosterContact)
  if (people.length === 0)
    return <p className="settings-note">В списке пока никого. Когда появятся, им будет видно вас на карте.</p>
  const isChosen = isAudienceChosen()
  const isSeenBy = (jid: string) => (isChosen ? seenBy.includes(jid) : !denied.includes(jid))
  const showing = new Set(isOffline ? [] : denied.flatMap((jid) => ownSharersTo(sharers, jid, now)))
  const maySee = (jid: string) => (isOffline ? isDecidedHereAlone(jid) : ownSharersTo(sharers, jid, now).length > 0)
  return (
    <>
      <div>
        {people.map(({ jid: address, name }) => {
          const jid = bareJid(address)
          const title = name || localPart(jid)
          const isDenied = denied.includes(jid)
          // Anybody with the password can add one, under any name.
          const isLater = !isUninformed && !isDenied && !isSeenBy(jid)
          return (
            <CheckRow
              key={jid}
              leading={<ProfileAvatar jid={jid} name={title} size={32} />}
              title={title}
              detail={(isDenied && maySee(jid) && 'возможно, ещё видит') || (isLater && `${jid} · добавлен позже`)}
              label={title}
              checked={isSeenBy(jid)}
              onChange={(allowed) => hidePlaceFrom(jid, !allowed)}
            />
          )
        })}
      </div>
      {isUninformed && !people.some(({ jid }) => isSeenBy(bareJid(jid))) && (
        <Notice>
          Это устройство ещё не знает, от кого вы скрыли место на других. Отметьте, кому его показывать, или подтвердите
          это устройство на другом своём.
        </Notice>
      )}
      {showing.size > 0 && (
        <Notice>
          {`Если «возможно, ещё видит» не исчезнет за минуту, снимите галочку и на другом вашем устройстве: ${[...showing].join('; ')}.`}
        </Notice>
      )}
      {isOffline && people.some(({ jid }) => isDecidedHereAlone(bareJid(jid))) && (
        <Notice>Связи нет. Когда она вернётся, новые галочки подействуют и на других ваших устройствах.</Notice>
      )}
    </>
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
