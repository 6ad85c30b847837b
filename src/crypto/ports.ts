import { port } from '@/core/ports'

/** Puts a file on the space's file service; the address answers with the same bytes later. */
export const uploadViaHttpSlot = port((_file: Blob, _name: string, _mime: string): Promise<{ getUrl: string }> =>
  Promise.reject(new Error('Отправка файлов недоступна')),
)

/** Notes in the cabin's journal why its members weren't approved. */
export const noteRecipientReview = port(
  (
    _room: string,
    _code: 'RECIPIENT_REVIEW_ROSTER_CHANGED' | 'RECIPIENT_REVIEW_SAVE_FAILED' | 'RECIPIENT_REVIEW_EXIT_FAILED',
  ): void => {},
)

/** Opens the dialog that brings the messages of the user's other devices. */
export const openHistoryReceive = port((): void => {})
