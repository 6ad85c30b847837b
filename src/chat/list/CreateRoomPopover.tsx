import { useState } from 'react'
import { useChatScreen } from '@/chat/chatScreenStore'
import { ListForm } from '@/chat/list/ListForm'
import { watchForOtherChat } from '@/chat/openChat'
import { Chip } from '@/look/controls/Chip'
import { Icon } from '@/look/icons/Icon'
import { countMyCreatedRooms, createMucRoom, QUOTA_CHANNELS, QUOTA_GROUPS } from '@/xmpp/rooms/createRoom'

/** Makes a group or a channel. Done without a room when the user gives up. */
export function CreateRoomPopover({ onDone }: { onDone: (room?: string) => void }) {
  const [kind, setKind] = useState<'group' | 'channel'>('group')
  const { groups, channels } = countMyCreatedRooms()
  const sought = useChatScreen((screen) => screen.listQuery.trim())
  return (
    <ListForm
      initial={sought}
      placeholder={kind === 'channel' ? 'Название канала' : 'Название группы'}
      submitLabel="Создать"
      onSubmit={async (name) => {
        const isElsewhere = watchForOtherChat()
        const room = await createMucRoom(name, kind)
        if (room) onDone(isElsewhere() ? undefined : room)
      }}
      onCancel={() => onDone()}
    >
      <p>
        Группы {groups}/{QUOTA_GROUPS} · Каналы {channels}/{QUOTA_CHANNELS}
      </p>
      <p>Чтобы войти в группу друзей, напишите её название точно так же.</p>
      <div className="list-form-kinds">
        <Chip selected={kind === 'group'} onClick={() => setKind('group')}>
          <Icon name="members" size={16} /> Чат
        </Chip>
        <Chip selected={kind === 'channel'} onClick={() => setKind('channel')}>
          <Icon name="channel" size={16} /> Канал
        </Chip>
      </div>
    </ListForm>
  )
}
