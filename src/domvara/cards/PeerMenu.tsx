import { useState } from 'react'
import { Moderation } from '@/domvara/cards/Moderation'
import { personSettings, setPersonSettings } from '@/domvara/people/personSettings'
import { openDomvaraClient } from '@/domvara/ports'
import { LineForm } from '@/domvara/screen/LineForm'
import { RoleSelect } from '@/domvara/screen/RoleSelect'
import { useView } from '@/domvara/screen/screenView'
import { firstLetter, shownName } from '@/domvara/screen/shownWords'
import { useShuttle } from '@/domvara/screen/useShuttle'
import type { PersonSettings, ShuttleParticipant } from '@/domvara/state/records'
import { canModerate, ROLE_LABELS, roleHas, roleOf } from '@/domvara/state/roles'
import { Button } from '@/look/controls/Button'
import { Disclosure } from '@/look/controls/Disclosure'
import { TextArea } from '@/look/controls/Field'
import { Slider } from '@/look/controls/Slider'
import { Switch } from '@/look/controls/Switch'

interface NoteProps {
  name: string
  settings: PersonSettings
  change: (patch: Partial<PersonSettings>) => void
}

function NoteAndNickname({ name, settings, change }: NoteProps) {
  const [note, setNote] = useState(settings.note)
  const [nickname, setNickname] = useState(settings.nickname)
  return (
    <Disclosure title="Заметка и никнейм">
      <div className="household-section">
        <TextArea
          label="Заметка – видна только вам"
          rows={2}
          maxLength={500}
          value={note}
          onChange={(event) => setNote(event.target.value)}
          onBlur={() => change({ note })}
        />
        <LineForm
          label="Никнейм – как вы его видите"
          maxLength={40}
          placeholder={name}
          value={nickname}
          onChange={setNickname}
          submit="Сохранить"
          mayBeEmpty
          onSubmit={() => change({ nickname })}
        />
      </div>
    </Disclosure>
  )
}

/** What the user can do with one person of the channel. */
export function PeerMenu({ person }: { person: ShuttleParticipant }) {
  const { report, mention } = useView()
  const { peerId, deviceId, name } = person
  const { settings, role, mayModerate, mayAssign } = useShuttle(({ roles, deviceId: mine }) => ({
    settings: personSettings(peerId),
    role: roleOf(roles, deviceId),
    mayModerate: canModerate(roles, mine, deviceId),
    mayAssign: roleHas(roles, mine, 'roles.assign'),
  }))
  const shown = shownName(person)
  const change = (patch: Partial<PersonSettings>) => setPersonSettings(peerId, patch)
  const openClient = () => report(openDomvaraClient())
  return (
    <div className="household-peer" role="group" aria-label={`Настройки: ${shown}`}>
      <div className="household-profile">
        <span className="household-letter" aria-hidden="true">
          {firstLetter(shown)}
        </span>
        <div>
          <strong>{shown}</strong>
          <small>
            {ROLE_LABELS[role]}
            {shown !== name && ` · в семье: ${name}`}
          </small>
          {settings.note && <small>Заметка: {settings.note}</small>}
        </div>
      </div>
      <div className="ui-buttons">
        <Button small onClick={() => mention(name)}>
          Упомянуть
        </Button>
        <Button small onClick={openClient}>
          Написать сообщение
        </Button>
        <Button small onClick={openClient}>
          Начать звонок
        </Button>
      </div>
      <p className="ui-hint">Сообщения и звонки один на один – в клиенте Domvara, он откроется отдельно.</p>
      <p>Громкость пользователя · {settings.volume}%</p>
      <Slider
        label={`Громкость: ${shown}`}
        min={0}
        max={200}
        step={5}
        value={settings.volume}
        onChange={(volume) => change({ volume })}
      />
      <Switch label="Заглушить" checked={settings.muted} onChange={(muted) => change({ muted })} />
      <Switch label="Отключить видео" checked={settings.videoOff} onChange={(videoOff) => change({ videoOff })} />
      <NoteAndNickname name={name} settings={settings} change={change} />
      <Button small disabled title="Сквозного шифрования в каютах пока нет">
        Просмотреть код подтверждения – появится со сквозным шифрованием кают
      </Button>
      {mayModerate && <Moderation peerId={peerId} name={shown} />}
      {mayAssign && deviceId !== '' && <RoleSelect deviceId={deviceId} label="Роль в семье" />}
    </div>
  )
}
