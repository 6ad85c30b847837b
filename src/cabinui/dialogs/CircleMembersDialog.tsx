import { useEffect, useMemo, useState } from 'react'
import { CircleList } from '@/cabinui/dialogs/CabinVisibilityDialog'
import { fetchCircleCabinAccess } from '@/cabins/service/serviceCabins'
import { chatName } from '@/core/chatprefs/chatName'
import type { NamedContact } from '@/core/session/filterContacts'

interface CircleMembersDialogProps {
  room: string
  /** Whose names are known. */
  people: readonly NamedContact[]
  /** The user's bare address. */
  me: string
  onClose: () => void
}

/** Who belongs to the circle of a cabin. Another cabin needs another `key`. */
export function CircleMembersDialog({ room, people, me, onClose }: CircleMembersDialogProps) {
  const [members, setMembers] = useState<ReadonlySet<string> | 'failed'>()
  useEffect(() => {
    let wanted = true
    fetchCircleCabinAccess(room).then(
      (answer) => wanted && setMembers(answer),
      () => wanted && setMembers('failed'),
    )
    return () => void (wanted = false)
  }, [room])

  const shown = useMemo(() => {
    const names = new Map(people.map(({ jid, name }) => [jid, name]))
    const list = members === 'failed' ? [] : [...(members ?? [])]
    return list.map((jid) => ({ jid, name: jid === me ? 'Вы' : (names.get(jid) ?? chatName(jid)) }))
  }, [members, people, me])
  const waiting = members ? undefined : 'Проверяем состав круга…'
  return (
    <CircleList
      people={shown}
      emptyText={members === 'failed' ? 'Не удалось получить состав круга' : waiting}
      onClose={onClose}
    />
  )
}
