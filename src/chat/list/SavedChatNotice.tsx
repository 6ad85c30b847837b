import { Notice } from '@/look/controls/Notice'

/** Stands in the chat with oneself: it looks like a safe place and isn't one. */
export const SavedChatNotice = () => (
  <Notice tone="info" icon="warning">
    Не рекомендуем хранить здесь важное – постоянной истории на серверах нет: сообщения сохраняются только локально на
    устройстве, а файлы со временем удаляются с сервера.
  </Notice>
)
