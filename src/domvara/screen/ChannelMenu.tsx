import { type FormEvent, useState } from 'react'
import { cloneChannel, configureChannel, deleteChannel } from '@/domvara/channels/channelActions'
import { muteChannel, toggleHiddenNames, togglePinnedChannel } from '@/domvara/channels/channelPrefs'
import { channelLinkText, inviteToChannel } from '@/domvara/channels/invitations'
import { copyShuttleText } from '@/domvara/ports'
import { LineForm } from '@/domvara/screen/LineForm'
import { MenuItem, MenuSection, useSections } from '@/domvara/screen/MenuSection'
import { useView } from '@/domvara/screen/screenView'
import { useShuttle } from '@/domvara/screen/useShuttle'
import type { LobbyEntry, ShuttleChannel } from '@/domvara/state/records'
import { roleHas } from '@/domvara/state/roles'
import type { ShuttleResult } from '@/domvara/state/shuttleResult'
import { Button } from '@/look/controls/Button'
import { Field, Select } from '@/look/controls/Field'
import { Switch } from '@/look/controls/Switch'

/** In minutes; 0 is for good. */
const MUTE_CHOICES = [
  [15, '15 минут'],
  [60, '1 час'],
  [480, '8 часов'],
  [1440, '24 часа'],
  [0, 'Пока не включу'],
] as const

interface ChannelMenuProps {
  channel: ShuttleChannel
  muted: boolean
  /** Who is online and elsewhere. */
  invitable: readonly LobbyEntry[]
  onOpenChat: () => void
  onCreate: () => void
  onClose: () => void
}
type Section = ReturnType<typeof useSections<'invite' | 'status' | 'mute' | 'configure' | 'delete'>>
type Finish = (answer: ShuttleResult | Promise<ShuttleResult>, success?: string) => void

function ChannelSettings({ channel, finish }: { channel: ShuttleChannel; finish: Finish }) {
  const [name, setName] = useState(channel.name)
  const [limit, setLimit] = useState(String(channel.limit))
  const [quality, setQuality] = useState(channel.quality)
  const save = (event: FormEvent) => {
    event.preventDefault()
    // An emptied field is no number, and keeps the limit.
    finish(configureChannel(channel.id, { name, limit: Number.parseInt(limit, 10), quality }), 'Каюта настроена.')
  }
  return (
    <form className="household-section" onSubmit={save}>
      <Field label="Название" maxLength={40} value={name} onChange={(event) => setName(event.target.value)} />
      <Field
        label="Сколько людей (0 – без ограничения)"
        type="number"
        min={0}
        max={99}
        value={limit}
        onChange={(event) => setLimit(event.target.value)}
      />
      <Select
        label="Качество камер"
        value={quality}
        onChange={(event) => setQuality(event.target.value === '360p' ? '360p' : '720p')}
      >
        <option value="720p">720p</option>
        <option value="360p">360p – экономит трафик</option>
      </Select>
      <Button type="submit">Сохранить</Button>
    </form>
  )
}

function ManageItems({
  channel,
  section,
  finish,
  onCreate,
  onClose,
}: Omit<ChannelMenuProps, 'muted' | 'invitable' | 'onOpenChat'> & { section: Section; finish: Finish }) {
  const removal = section('delete')
  return (
    <>
      <hr className="ui-menu-separator" />
      {channel.custom && (
        <MenuSection icon="settings" title="Настроить каюту" {...section('configure')}>
          <ChannelSettings channel={channel} finish={finish} />
        </MenuSection>
      )}
      <MenuItem icon="copy" onClick={() => finish(cloneChannel(channel.id), 'Копия каюты создана.')}>
        Клонировать каюту
      </MenuItem>
      <MenuItem
        icon="plus"
        onClick={() => {
          onCreate()
          onClose()
        }}
      >
        Создать голосовую каюту
      </MenuItem>
      {channel.custom && !removal.open && (
        <MenuItem icon="trash" danger onClick={removal.onToggle}>
          Удалить каюту
        </MenuItem>
      )}
      {channel.custom && removal.open && (
        <div className="household-section" role="alertdialog" aria-label="Удалить каюту">
          <p>Удалить «{channel.name}» у всей семьи?</p>
          <div className="ui-buttons">
            <Button small kind="danger" onClick={() => finish(deleteChannel(channel.id), 'Каюта удалена.')}>
              Удалить
            </Button>
            <Button small autoFocus onClick={removal.onToggle}>
              Нет
            </Button>
          </div>
        </div>
      )}
    </>
  )
}

/** What can be done with one channel. */
export function ChannelMenu({ channel, muted, invitable, onOpenChat, onCreate, onClose }: ChannelMenuProps) {
  const { report } = useView()
  const section: Section = useSections()
  const [status, setStatus] = useState(channel.status)
  const { prefs, server, mayInvite, mayManage } = useShuttle((state) => ({
    prefs: state.channelPrefs,
    server: state.link.server,
    mayInvite: roleHas(state.roles, state.deviceId, 'invite'),
    mayManage: roleHas(state.roles, state.deviceId, 'channels.manage'),
  }))
  const { id } = channel
  /** On success the menu has done its work. */
  const finish: Finish = (answer, success) => report(answer, success, onClose)
  return (
    <div className="household-menu">
      {mayInvite && (
        <MenuSection icon="members" title="Позвать в каюту…" {...section('invite')}>
          {invitable.length === 0 && <p className="ui-hint">В сети нет никого, кто не в этой каюте.</p>}
          <div className="ui-buttons">
            {invitable.map(({ peerId, name }) => (
              <Button
                key={peerId}
                small
                onClick={() => finish(inviteToChannel(peerId, id), `${name} получил приглашение.`)}
              >
                {name}
              </Button>
            ))}
          </div>
        </MenuSection>
      )}
      <MenuItem icon="pin" onClick={() => finish(togglePinnedChannel(id))}>
        {prefs.pinned.includes(id) ? 'Открепить' : 'Закрепить каюту вверху'}
      </MenuItem>
      <MenuItem
        icon="link"
        onClick={() => finish(copyShuttleText(channelLinkText(server, channel)), 'Ссылка на каюту скопирована.')}
      >
        Копировать ссылку
      </MenuItem>
      <hr className="ui-menu-separator" />
      <MenuItem
        icon="chat"
        onClick={() => {
          onOpenChat()
          onClose()
        }}
      >
        Открыть чат
      </MenuItem>
      {mayInvite && (
        <MenuSection icon="edit" title="Установить статус каюты" {...section('status')}>
          <LineForm
            label="Статус каюты"
            hideLabel
            placeholder="Статус каюты"
            maxLength={80}
            value={status}
            onChange={setStatus}
            submit="Сохранить"
            mayBeEmpty
            onSubmit={() =>
              finish(configureChannel(id, { status }), status.trim() ? 'Статус каюты поставлен.' : 'Статус снят.')
            }
          />
        </MenuSection>
      )}
      <Switch
        label="Скрыть имена"
        checked={prefs.hiddenNames.includes(id)}
        onChange={() => report(toggleHiddenNames(id))}
      />
      <hr className="ui-menu-separator" />
      {muted ? (
        <MenuItem icon="speaker" onClick={() => finish(muteChannel(id, null), 'Каюта снова со звуками.')}>
          Включить уведомления каюты
        </MenuItem>
      ) : (
        <MenuSection icon="speaker-off" title="Заглушить каюту" arrow="›" {...section('mute')}>
          <div className="ui-buttons">
            {MUTE_CHOICES.map(([minutes, label]) => (
              <Button
                key={minutes}
                small
                onClick={() => finish(muteChannel(id, minutes), `Каюта заглушена: ${label.toLowerCase()}.`)}
              >
                {label}
              </Button>
            ))}
          </div>
        </MenuSection>
      )}
      {mayManage && <ManageItems {...{ channel, section, finish, onCreate, onClose }} />}
    </div>
  )
}
