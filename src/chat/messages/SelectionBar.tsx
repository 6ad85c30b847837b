import { Button } from '@/look/controls/Button'
import { IconButton } from '@/look/controls/IconButton'

interface SelectionBarProps {
  count: number
  isRoom: boolean
  /** Where a running deletion is, such as "3 из 12". */
  progress: string | undefined
  onAll: () => void
  onDeleteForMe: () => void
  onDeleteForEveryone: () => void
  onClose: () => void
}

export function SelectionBar({ count, isRoom, progress, ...on }: SelectionBarProps) {
  const busy = progress !== undefined
  return (
    <div className="msgs-selection" role="toolbar" aria-label="Выбранные сообщения">
      <IconButton icon="close" label="Отменить выбор" disabled={busy} onClick={on.onClose} />
      <span role="status">
        Выбрано {count}
        {busy && ` · удаляю ${progress}`}
      </span>
      <Button kind="plain" disabled={busy} onClick={on.onAll}>
        Все
      </Button>
      <Button icon="trash" disabled={busy || !count} onClick={on.onDeleteForMe}>
        У меня
      </Button>
      <Button kind="danger" icon="trash" disabled={busy || !count} onClick={on.onDeleteForEveryone}>
        {isRoom ? 'У всех в группе' : 'У всех'}
      </Button>
    </div>
  )
}
