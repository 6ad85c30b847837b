import { useState } from 'react'
import { setChannelPrefs } from '@/domvara/channels/channelPrefs'
import { setDomvaraName } from '@/domvara/channels/householdName'
import { domvaraInviteText } from '@/domvara/channels/invitations'
import { renameSelf } from '@/domvara/people/ownName'
import { copyShuttleText } from '@/domvara/ports'
import { LineForm } from '@/domvara/screen/LineForm'
import { MenuItem, MenuSection, useSections } from '@/domvara/screen/MenuSection'
import { RoleSelect } from '@/domvara/screen/RoleSelect'
import { useView } from '@/domvara/screen/screenView'
import { useShuttle } from '@/domvara/screen/useShuttle'
import type { ChannelPrefs } from '@/domvara/state/records'
import { ROLE_LABELS, roleHas, roleOf } from '@/domvara/state/roles'
import { Button } from '@/look/controls/Button'
import { Choice } from '@/look/controls/Choice'
import { Switch } from '@/look/controls/Switch'

const LOUDNESS: readonly { id: ChannelPrefs['notifications']; label: string; hint?: string }[] = [
  { id: 'all', label: 'Все сообщения' },
  { id: 'mentions', label: 'Только упоминания и «Позвать»' },
  { id: 'none', label: 'Ничего' },
]

function Invitation() {
  const { report } = useView()
  const { link, domvaraName } = useShuttle((state) => ({ link: state.link, domvaraName: state.domvaraName }))
  return (
    <>
      <p className="household-text">{domvaraInviteText(link.server, domvaraName)}</p>
      <Button small disabled={!link.server} onClick={() => report(copyShuttleText(), 'Приглашение скопировано.')}>
        Скопировать приглашение
      </Button>
    </>
  )
}

/** This device, then every other one that is seen, once. */
function useDevices() {
  const { deviceId, displayName, lobby } = useShuttle((state) => ({
    deviceId: state.deviceId,
    displayName: state.displayName,
    lobby: state.lobby,
  }))
  const names = new Map([[deviceId, `${displayName} (вы)`]])
  for (const other of lobby) if (!names.has(other.deviceId)) names.set(other.deviceId, other.name)
  return [...names]
}

function HouseholdSettings() {
  const { report } = useView()
  const { roles, deviceId, domvaraName } = useShuttle((state) => ({
    roles: state.roles,
    deviceId: state.deviceId,
    domvaraName: state.domvaraName,
  }))
  const [name, setName] = useState(domvaraName)
  const devices = useDevices()
  const mayAssign = roleHas(roles, deviceId, 'roles.assign')
  return (
    <>
      <LineForm
        label="Название семьи"
        placeholder="Например, Дом"
        maxLength={60}
        disabled={!roleHas(roles, deviceId, 'channels.manage')}
        value={name}
        onChange={setName}
        submit="Сохранить"
        mayBeEmpty
        onSubmit={() => report(setDomvaraName(name), 'Название семьи сохранено.')}
      />
      <strong>Роли</strong>
      {roles.size === 0 && (
        <p className="ui-hint">Ролей пока нет – у всех полные права. Первая выданная роль делает вас владельцем.</p>
      )}
      <ul className="household-roles">
        {devices.map(([id, called]) => (
          <li key={id}>
            <span>{called}</span>
            {mayAssign ? (
              <RoleSelect deviceId={id} label={`Роль: ${called}`} hideLabel />
            ) : (
              <span>{ROLE_LABELS[roleOf(roles, id)]}</span>
            )}
          </li>
        ))}
      </ul>
      <p className="ui-hint">
        Роли проверяют устройства семьи, а не сервер: честное приложение слушается. Настоящую проверку даст сервер
        выдачи токенов.
      </p>
    </>
  )
}

function OwnProfile() {
  const { report } = useView()
  const { displayName, role } = useShuttle((state) => ({
    displayName: state.displayName,
    role: roleOf(state.roles, state.deviceId),
  }))
  const [name, setName] = useState(displayName)
  return (
    <>
      <LineForm
        label="Имя, которое видит семья"
        maxLength={40}
        value={name}
        onChange={setName}
        submit="Сохранить"
        mayBeEmpty
        onSubmit={() => report(renameSelf(name), 'Имя сохранено.')}
      />
      <p className="ui-hint">Ваша роль: {ROLE_LABELS[role]}.</p>
    </>
  )
}

/** What belongs to the household as a whole. */
export function DomvaraMenu({ onCreate, onClose }: { onCreate: () => void; onClose: () => void }) {
  const { report } = useView()
  const section = useSections<'invite' | 'settings' | 'notifications' | 'profile'>()
  const { prefs, mayManage } = useShuttle((state) => ({
    prefs: state.channelPrefs,
    mayManage: roleHas(state.roles, state.deviceId, 'channels.manage'),
  }))
  return (
    <div className="household-menu">
      <MenuSection icon="members" title="Пригласить в семью" {...section('invite')}>
        <Invitation />
      </MenuSection>
      <MenuSection icon="settings" title="Настройки семьи" {...section('settings')}>
        <HouseholdSettings />
      </MenuSection>
      {mayManage && (
        <MenuItem
          icon="plus"
          onClick={() => {
            onCreate()
            onClose()
          }}
        >
          Создать каюту
        </MenuItem>
      )}
      <hr className="ui-menu-separator" />
      <MenuSection icon="speaker" title="Параметры уведомлений" {...section('notifications')}>
        <Choice
          label="Звук о сообщениях и звонках"
          options={LOUDNESS}
          value={prefs.notifications}
          onChange={(notifications) => report(setChannelPrefs({ notifications }))}
        />
      </MenuSection>
      <MenuSection icon="contact" title="Мой профиль в семье" {...section('profile')}>
        <OwnProfile />
      </MenuSection>
      <Switch
        label="Скрыть заглушённые каюты"
        checked={prefs.hideMuted}
        onChange={(hideMuted) => report(setChannelPrefs({ hideMuted }))}
      />
    </div>
  )
}
