import { bareJid } from '@/core/jid'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { Button } from '@/look/controls/Button'
import { EmptyState } from '@/look/controls/EmptyState'
import { Spinner } from '@/look/controls/Spinner'

interface ArchiveHeaderProps {
  peer: string
  /** No message is there to stand above. */
  empty: boolean
  onLoad: () => void
}

/** Says at the head of the messages what the archive still holds. */
export function ArchiveHeader({ peer, empty, onLoad }: ArchiveHeaderProps) {
  const loading = useSession((session) => session.mamLoading[bareJid(peer)] ?? false)
  const complete = useSession((session) => findContact(session.contacts, peer)?.mamComplete ?? false)
  const loaded = useSession((session) => findContact(session.contacts, peer)?.mamLoaded ?? false)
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
        text={loaded ? undefined : 'История подгрузится с сервера…'}
      />
    )
  return (
    <p className="msgs-archive">
      {complete ? (
        'Начало переписки'
      ) : (
        <Button kind="plain" onClick={onLoad}>
          ↑ Загрузить раньше
        </Button>
      )}
    </p>
  )
}
