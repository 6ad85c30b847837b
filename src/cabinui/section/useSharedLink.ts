import { useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { reportTresicError } from '@/cabinui/reportTresicError'
import { cabinSession } from '@/cabins/ports'
import { onAnnounced } from '@/core/appBus'
import { showToast } from '@/core/notify/toast'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import {
  isYandexMusicLink,
  onSharedLink,
  peekSharedLink,
  type SharedLink,
  takeSharedLink,
} from '@/media/share/shareIntake'

const songTitle = ({ title, url }: SharedLink) => title || (isYandexMusicLink(url) ? 'Песня из Яндекс Музыки' : url)

/** What lets a proposal out that failed before: each is another value then. */
function useRoomChanges(room: string | null) {
  // Until everybody's address is known, nothing is sent into the cabin.
  const people = useSession(({ contacts }) => room && findContact(contacts, room)?.mucOccupantJids)
  const [confirmed, setConfirmed] = useState(0)
  useEffect(() => onAnnounced('tremzor-room-recipients', () => setConfirmed((times) => times + 1)), [])
  const hasHost = useSyncExternalStore(cabinSession.on, () => cabinSession.snapshot().djPresent)
  return { people, confirmed, hasHost }
}

/** The song that was shared into the program. It waits until a cabin has it, or the user drops it. */
export function useSharedLink(room: string | null): { link?: SharedLink; drop: () => void } {
  const [link, setLink] = useState(peekSharedLink)
  const [tries, setTries] = useState(0)
  const running = useRef(false)
  const missed = useRef(false)
  const toldIn = useRef<string>(undefined)
  const { people, confirmed, hasHost } = useRoomChanges(room)
  useEffect(() => onSharedLink(setLink), [])

  useEffect(() => {
    if (!link || !room) return
    // Two at once would propose it twice.
    if (running.current) {
      missed.current = true
      return
    }
    const sending = cabinSession.propose(link.url, songTitle(link))
    if (!sending) return
    running.current = true
    sending
      .then(
        () => {
          if (peekSharedLink() === link) takeSharedLink()
          setLink((held) => (held === link ? undefined : held))
          showToast('Песня предложена в каюту')
        },
        (error: unknown) => {
          if (toldIn.current !== room) reportTresicError(error)
          toldIn.current = room
        },
      )
      .finally(() => {
        running.current = false
        if (missed.current) setTries((times) => times + 1)
        missed.current = false
      })
  }, [link, room, tries, people, confirmed, hasHost])

  const drop = () => {
    takeSharedLink()
    setLink(undefined)
  }
  return { link, drop }
}
