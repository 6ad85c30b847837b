import { downloadKeyOf } from '@/chat/messages/RowMedia'
import { showToast } from '@/core/notify/toast'
import type { ChatMessage } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'
import { startDownloadJob } from '@/media/download/downloadJobs'
import { saveAttachment } from '@/media/download/saveAttachment'
import { showDownloadTrace } from '@/media/trace/MediaDownloadTraceOverlay'

const FAILED = 'Не удалось сохранить файл'

/** Saves the attachment of a message. Nothing happens while it is being saved already. */
export async function downloadAttachment(peer: string, message: ChatMessage): Promise<void> {
  const { mediaUrl, fileName, mime } = message
  const key = downloadKeyOf(peer, message)
  const account = useSession.getState().jid ?? ''
  const job = mediaUrl && key ? startDownloadJob(key, fileName || 'Вложение') : undefined
  if (!job || !mediaUrl) return
  try {
    const result = await saveAttachment(mediaUrl, { fileName, mime, onProgress: job.update })
    if (!job.finish() || result.canceled) return
    if (result.ok)
      return showToast(
        result.browserHandoff
          ? 'Скачивание передано браузеру'
          : result.path
            ? `Сохранено: ${result.path}`
            : 'Сохранено',
      )
    const { traceId } = result
    const diagnosis = traceId && { label: 'Диагностика', onClick: () => showDownloadTrace(traceId, account) }
    showToast(result.error || FAILED, { sticky: true, ...(diagnosis && { action: diagnosis }) })
  } catch {
    if (job.finish()) showToast(FAILED, { sticky: true })
  }
}
