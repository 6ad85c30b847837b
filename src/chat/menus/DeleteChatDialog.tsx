import { type DeleteRequest, patchChatScreen } from '@/chat/chatScreenStore'
import { useConnection } from '@/chat/list/useOfflineIndicator'
import { chatName } from '@/core/chatprefs/chatName'
import { deleteChat } from '@/chat/menus/clearChats'
import { Button } from '@/look/controls/Button'
import { CheckBox } from '@/look/controls/Switch'
import { Dialog } from '@/look/dialogs/Dialog'

const close = () => patchChatScreen({ deleteRequest: null })

/** Asks before a chat leaves this device. */
export function DeleteChatDialog({ request }: { request: DeleteRequest }) {
  const online = useConnection() === 'online'
  const unroster = request.unroster && online
  const stuck = request.room && !online // its bookmark would bring the group back
  return (
    <Dialog
      title="Удалить чат у себя?"
      label="Удалить чат"
      onClose={close}
      actions={
        <>
          <Button autoFocus title="Отмена" icon="close" onClick={close}>
            Отмена
          </Button>
          <Button
            kind="danger"
            title={stuck ? 'Нет связи' : 'Удалить'}
            disabled={stuck}
            icon="check"
            onClick={() => {
              close()
              void deleteChat({ ...request, unroster })
            }}
          >
            Удалить
          </Button>
        </>
      }
    >
      <p>
        <strong>{chatName(request.peer)}</strong>
      </p>
      <p>
        {request.room
          ? 'Вы выйдете из группы. Остальные этого не увидят – скажите им сами. Переписка у них останется.'
          : 'У собеседника переписка останется.'}
      </p>
      {!request.room && (
        <div title={online ? undefined : 'Нет связи'}>
          <CheckBox
            label="И убрать из контактов"
            checked={unroster}
            disabled={!online}
            onChange={(checked) => patchChatScreen({ deleteRequest: { ...request, unroster: checked } })}
          />
        </div>
      )}
    </Dialog>
  )
}
