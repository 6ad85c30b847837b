import { useState } from 'react'
import type { MusicRoomSnapshot } from '@/cabins/musicRoomSnapshot'
import { withMusic } from '@/cabinui/tresic/withMusic'
import { nameInRoom } from '@/core/chatprefs/chatName'
import { Button } from '@/look/controls/Button'
import { Select } from '@/look/controls/Field'
import { useBusy } from '@/look/controls/useBusy'

/** The host's answer to somebody who asks for the music. */
export function HandoverRequestActions({ nick }: { nick: string }) {
  const [busy, watch] = useBusy()
  const answer = (accept: boolean) => withMusic(({ controls }) => watch(controls.respondToHandover(nick, accept)))
  return (
    <div className="tresic-buttons">
      <Button small disabled={busy} onClick={() => answer(true)}>
        Дать доступ
      </Button>
      <Button small kind="plain" disabled={busy} onClick={() => answer(false)}>
        Отклонить
      </Button>
    </div>
  )
}

/** Who asks, and whom the host can give the music to. */
export function HandOver({ music: { room, handoverRequests, handoverTargets } }: { music: MusicRoomSnapshot }) {
  const [chosen, setChosen] = useState('')
  const [busy, watch] = useBusy()
  const target = handoverTargets.find(({ identity }) => identity === chosen)
  const nameOf = (nick: string) => nameInRoom(room ?? '', nick)
  const hand = () => {
    if (target) withMusic(({ controls }) => watch(controls.handOver(target.nick, target.identity)))
  }
  return (
    <>
      {handoverRequests.length > 0 && (
        <ul className="tresic-requests" aria-label="Запросы TREsic">
          {handoverRequests.map((nick) => (
            <li key={nick}>
              <span>
                <strong>{nameOf(nick)}</strong> просит управление
              </span>
              <HandoverRequestActions nick={nick} />
            </li>
          ))}
        </ul>
      )}
      {handoverTargets.length > 0 && (
        <div className="tresic-hand">
          <Select
            label="Передать управление"
            value={target ? chosen : ''}
            onChange={(event) => setChosen(event.target.value)}
          >
            <option value="" disabled>
              Выберите участника
            </option>
            {handoverTargets.map(({ nick, identity }) => (
              <option key={identity} value={identity}>
                {nameOf(nick)}
              </option>
            ))}
          </Select>
          <Button disabled={!target} busy={busy} onClick={hand}>
            Передать
          </Button>
        </div>
      )}
    </>
  )
}

/** A listener asks for the music. */
export const AskForMusic = ({ music: { handoverPending, handoverFeedback } }: { music: MusicRoomSnapshot }) => (
  <div className="tresic-ask">
    <Button small disabled={handoverPending} onClick={() => withMusic(({ controls }) => controls.requestHandover())}>
      Попросить управление
    </Button>
    <span role="status">{handoverFeedback}</span>
  </div>
)
