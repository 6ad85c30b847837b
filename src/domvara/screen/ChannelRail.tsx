import { useRef, useState } from 'react'
import { createChannel } from '@/domvara/channels/channelActions'
import { isChannelMuted, orderChannelsByPins } from '@/domvara/channels/channelPrefs'
import { lobbyByChannel } from '@/domvara/channels/invitations'
import { renameSelf } from '@/domvara/people/ownName'
import { ChannelRow } from '@/domvara/screen/ChannelRow'
import { DomvaraMenu } from '@/domvara/screen/DomvaraMenu'
import { LineForm } from '@/domvara/screen/LineForm'
import { useView } from '@/domvara/screen/screenView'
import { useShuttle } from '@/domvara/screen/useShuttle'
import { Popover } from '@/look/controls/Popover'
import { Row } from '@/look/controls/Row'
import { useNow } from '@/media/map/useNow'

function HouseholdHead() {
  const { newChannelField } = useView()
  const [open, setOpen] = useState(false)
  const head = useRef<HTMLButtonElement>(null)
  const name = useShuttle(({ domvaraName, link }) => domvaraName || link.server?.space || 'Это устройство')
  return (
    <>
      <button ref={head} type="button" className="household-head" aria-expanded={open} onClick={() => setOpen(!open)}>
        <span>
          <small>Семья</small>
          <strong>{name}</strong>
        </span>
        <span aria-hidden="true">{open ? '▴' : '▾'}</span>
      </button>
      {open && (
        <Popover wide anchor={head} label="Меню семьи" onClose={() => setOpen(false)}>
          <DomvaraMenu onCreate={() => newChannelField.current?.focus()} onClose={() => setOpen(false)} />
        </Popover>
      )}
    </>
  )
}

function ChannelList() {
  const now = useNow()
  const [menuOf, setMenuOf] = useState<string | null>(null)
  const { channels, channelId, prefs, lobby } = useShuttle((state) => ({
    channels: state.channels,
    channelId: state.channelId,
    prefs: state.channelPrefs,
    lobby: state.lobby,
  }))
  const inside = lobbyByChannel(lobby, now)
  const shown = orderChannelsByPins(channels, prefs.pinned).filter(
    ({ id }) => !prefs.hideMuted || id === channelId || !isChannelMuted(prefs, id, now),
  )
  return (
    <ul className="household-channels">
      {shown.map((channel) => (
        <ChannelRow
          key={channel.id}
          channel={channel}
          now={now}
          inside={inside.get(channel.id) ?? []}
          menuOpen={menuOf === channel.id}
          onMenu={(open) => setMenuOf(open ? channel.id : null)}
        />
      ))}
    </ul>
  )
}

function NewChannel() {
  const { report, newChannelField } = useView()
  const [name, setName] = useState('')
  return (
    <LineForm
      ref={newChannelField}
      label="Название каюты"
      hideLabel
      placeholder="Новая каюта"
      maxLength={40}
      value={name}
      onChange={setName}
      submit="Создать"
      onSubmit={() => report(createChannel(name, 'voice'), undefined, () => setName(''))}
    />
  )
}

function OwnName() {
  const { report } = useView()
  const displayName = useShuttle((state) => state.displayName)
  const [draft, setDraft] = useState<string | null>(null)
  return (
    <section className="household-self" aria-label="Вы">
      <h3>Вы</h3>
      {draft === null ? (
        <Row title={displayName} aside={<small>изменить</small>} onClick={() => setDraft(displayName)} />
      ) : (
        <LineForm
          label="Ваше имя"
          hideLabel
          autoFocus
          maxLength={40}
          value={draft}
          onChange={setDraft}
          submit="Сохранить"
          mayBeEmpty
          onSubmit={() => {
            report(renameSelf(draft))
            setDraft(null)
          }}
        />
      )}
      <p className="ui-hint">Одно имя на устройство: окна этого компьютера – это вы.</p>
    </section>
  )
}

/** The household, its channels and the user's own name. */
export const ChannelRail = () => (
  <aside className="household-rail" aria-label="Каюты">
    <HouseholdHead />
    <h3>Каюты</h3>
    <ChannelList />
    <NewChannel />
    <OwnName />
  </aside>
)
