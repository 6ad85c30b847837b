import { useRef } from 'react'
import { isPasswordValid } from '@/domvara/channels/channelPassword'
import { isChannelMuted } from '@/domvara/channels/channelPrefs'
import { ChannelMenu } from '@/domvara/screen/ChannelMenu'
import { useView } from '@/domvara/screen/screenView'
import { CHANNEL_KIND_LABELS } from '@/domvara/screen/shownWords'
import { useShuttle } from '@/domvara/screen/useShuttle'
import type { LobbyEntry, ShuttleChannel } from '@/domvara/state/records'
import { IconButton } from '@/look/controls/IconButton'
import { Popover } from '@/look/controls/Popover'
import { Row } from '@/look/controls/Row'

interface ChannelRowProps {
  channel: ShuttleChannel
  now: number
  inside: readonly LobbyEntry[]
  menuOpen: boolean
  onMenu: (open: boolean) => void
}

/** A channel in the rail: who is in it, the way in, and its menu. */
export function ChannelRow({ channel, now, inside, menuOpen, onMenu }: ChannelRowProps) {
  const { join, messageField, newChannelField } = useView()
  const { id, name, kind, status } = channel
  const { isCurrent, prefs, password, lobby } = useShuttle((state) => ({
    isCurrent: state.channelId === id,
    prefs: state.channelPrefs,
    password: state.passwords.get(id),
    lobby: state.lobby,
  }))
  const button = useRef<HTMLButtonElement>(null)
  const isMuted = isChannelMuted(prefs, id, now)
  const playing = inside.find((entry) => entry.playing)?.playing
  const marks = [
    CHANNEL_KIND_LABELS[kind],
    ...(prefs.pinned.includes(id) ? ['закреплён'] : []),
    ...(isMuted ? ['без звука'] : []),
  ]
  const people = prefs.hiddenNames.includes(id)
    ? `внутри ${inside.length}`
    : inside.map((entry) => entry.name).join(', ')
  return (
    <li>
      <Row
        className={isMuted ? 'household-channel household-muted' : 'household-channel'}
        selected={isCurrent}
        onClick={() => join(id)}
        onContextMenu={(event) => {
          event.preventDefault()
          onMenu(true)
        }}
        title={
          <>
            <small>{marks.join(' · ')}</small>
            <strong>
              {name}
              {isPasswordValid(password, now) && (
                <span role="img" aria-label="Каюта под паролем">
                  {' · пароль'}
                </span>
              )}
            </strong>
          </>
        }
        detail={
          (status || inside.length > 0) && (
            <span className="household-lines">
              {status && <span>{status}</span>}
              {inside.length > 0 && <span>{people}</span>}
              {playing && <span>играет: {playing}</span>}
            </span>
          )
        }
      >
        <IconButton
          ref={button}
          icon="more"
          label={`Меню каюты ${name}`}
          aria-expanded={menuOpen}
          onClick={() => onMenu(!menuOpen)}
        />
      </Row>
      {menuOpen && (
        <Popover wide anchor={button} label={`Каюта ${name}`} onClose={() => onMenu(false)}>
          <ChannelMenu
            channel={channel}
            muted={isMuted}
            invitable={lobby.filter((entry) => entry.channelId !== id)}
            onOpenChat={() => (isCurrent ? messageField.current?.focus() : join(id))}
            onCreate={() => newChannelField.current?.focus()}
            onClose={() => onMenu(false)}
          />
        </Popover>
      )}
    </li>
  )
}
