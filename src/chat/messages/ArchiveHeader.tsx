import { bareJid, isCabinRoom, isTitleOf } from '@/core/jid'
import { findContact } from '@/core/session/contactList'
import type { SessionState } from '@/core/session/sessionState'
import { useSession } from '@/core/session/sessionStore'
import { Button } from '@/look/controls/Button'
import { EmptyState } from '@/look/controls/EmptyState'
import { Spinner } from '@/look/controls/Spinner'

const CABIN_MEMORY = 'Каюта помнит переписку до перезапуска сервера'

interface ArchiveHeaderProps {
  peer: string
  /** No message is there to stand above. */
  empty: boolean
  /** The user let somebody read what he writes here. */
  hasReaders: boolean
  onLoad: () => void
}

/** What friends have to type to find into a group where the user is still alone; empty for any other chat. */
function nameForFriends({ contacts, getMucMemberBareJids }: SessionState, peer: string): string {
  const room = findContact(contacts, peer)
  const isAlone =
    room?.kind === 'group' &&
    room.mucJoined &&
    room.mucOccupants?.length === 1 &&
    getMucMemberBareJids(peer).length === 0
  return isAlone && isTitleOf(room.name, peer) ? room.name : ''
}

/** Says at the head of the messages what the archive still holds. */
export function ArchiveHeader({ peer, empty, hasReaders, onLoad }: ArchiveHeaderProps) {
  const loading = useSession((session) => session.mamLoading[bareJid(peer)] ?? false)
  const complete = useSession((session) => findContact(session.contacts, peer)?.mamComplete ?? false)
  const loaded = useSession((session) => findContact(session.contacts, peer)?.mamLoaded ?? false)
  const name = useSession((session) => (hasReaders ? '' : nameForFriends(session, peer)))
  const wayIn = name && `В группе пока только вы. Друзья войдут, если напишут в поиске её название: ${name}`
  const inCabin = isCabinRoom(peer)
  if (loading)
    return (
      <p className="msgs-archive" role="status">
        <Spinner /> Загрузка истории…
      </p>
    )
  if (empty)
    return (
      <EmptyState
        icon="chat"
        title="Нет сообщений – напишите первым"
        text={inCabin ? CABIN_MEMORY : wayIn || (loaded ? undefined : 'История подгрузится с сервера…')}
      />
    )
  if (inCabin) return <p className="msgs-archive">{CABIN_MEMORY}</p>
  return (
    <>
      <p className="msgs-archive">
        {complete ? (
          'Начало переписки'
        ) : (
          <Button kind="plain" onClick={onLoad}>
            ↑ Загрузить раньше
          </Button>
        )}
      </p>
      {wayIn && <p className="msgs-archive">{wayIn}</p>}
    </>
  )
}
