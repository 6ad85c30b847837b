import { perAccountStore } from '@/core/account/perAccount'
import { messageIdentity } from '@/core/session/messageOrder'
import type { ChatMessage } from '@/core/session/chatMessage'

/** How far the saving of an attachment is. */
export type DownloadProgress =
  | { phase: 'preparing' | 'decrypting' | 'saving' }
  | { phase: 'downloading'; received: number; total: number | null }

export interface DownloadJob {
  /** For people: the file's name. */
  label: string
  /** Tells one start of a job from a later one. */
  token: symbol
  progress: DownloadProgress
}

/** The attachments that are being saved, in the order in which that began. */
export const useDownloadJobs = perAccountStore<{ jobs: ReadonlyMap<string, DownloadJob> }>(() => ({ jobs: new Map() }))

export const downloadJobKey = (chat: string, message: ChatMessage): string =>
  JSON.stringify([chat, messageIdentity(message)])

const PHASE_LABELS = {
  preparing: 'Подготавливаем файл…',
  downloading: 'Скачиваем…',
  decrypting: 'Расшифровываем…',
  saving: 'Сохраняем…',
}
export const downloadPhaseLabel = ({ phase }: DownloadProgress): string => PHASE_LABELS[phase]

/** The whole percent, where it is known. */
export function downloadPercent(progress: DownloadProgress): number | undefined {
  if (progress.phase !== 'downloading') return undefined
  const { received, total } = progress
  const known = total !== null && Number.isFinite(total) && total > 0 && received >= 0 && received <= total
  return known ? Math.floor((100 * received) / total) : undefined
}

function change(edit: (jobs: Map<string, DownloadJob>) => void): void {
  const jobs = new Map(useDownloadJobs.getState().jobs)
  edit(jobs)
  useDownloadJobs.setState({ jobs })
}

/** Undefined when the same attachment is being saved already. */
export function startDownloadJob(key: string, label: string) {
  if (useDownloadJobs.getState().jobs.has(key)) return undefined
  const token = Symbol(key)
  const current = () => {
    const job = useDownloadJobs.getState().jobs.get(key)
    return job?.token === token ? job : undefined
  }
  change((jobs) => jobs.set(key, { label, token, progress: { phase: 'preparing' } }))
  return {
    /** Screens are only told of what they can show. */
    update: (progress: DownloadProgress): void => {
      const job = current()
      const same = job?.progress.phase === progress.phase && downloadPercent(job.progress) === downloadPercent(progress)
      if (job && !same) change((jobs) => jobs.set(key, { ...job, progress }))
    },
    /** False when the job is gone already, as after a change of account: then nothing is to be told about it. */
    finish: (): boolean => {
      const running = current() !== undefined
      if (running) change((jobs) => jobs.delete(key))
      return running
    },
  }
}
