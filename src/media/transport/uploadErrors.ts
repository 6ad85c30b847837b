import { NS } from '@/core/namespaces'
import type { Element } from '@/xmpp/client/createXmppClient'

export const UPLOAD_BROKE = 'Upload network error'

interface UploadFacts {
  /** The same bytes can't succeed later. */
  permanent?: boolean
  /** The size is the reason: the file can still go directly to the other device. */
  tooLarge?: boolean
  /** What the server accepts, in bytes, where that is known. */
  maxBytes?: number
}

/** An upload that the server refused, or that it would refuse. The message is for the user. */
export class UploadError extends Error {
  override readonly name = 'UploadError'
  readonly permanent: boolean
  readonly tooLarge: boolean
  readonly maxBytes?: number

  constructor(message: string, { permanent = false, tooLarge = false, maxBytes }: UploadFacts = {}) {
    super(message)
    this.permanent = permanent
    this.tooLarge = tooLarge
    if (maxBytes !== undefined) this.maxBytes = maxBytes
  }
}

/** The file service didn't answer: it was asked for nothing. */
export class ServiceAway extends Error {
  constructor() {
    super(UPLOAD_BROKE)
  }
}

export const isPermanentUploadError = (error: unknown): error is UploadError =>
  error instanceof UploadError && error.permanent

export const megabytes = (bytes: number): string => `${Math.round(bytes / 1_048_576)} МБ`

export const tooLarge = (message: string, maxBytes?: number): UploadError =>
  new UploadError(message, { permanent: true, tooLarge: true, maxBytes })

export const overLimit = (size: number, limit: number): UploadError =>
  tooLarge(
    `Файл ${megabytes(size)}, а сервер принимает до ${megabytes(limit)}. Отправьте напрямую без серверов (P2P).`,
    limit,
  )

/** What the server's error reply to a slot request means; undefined when it isn't about the file. */
export function uploadErrorFromIq(error: unknown): UploadError | undefined {
  const element = (error as { element?: Element } | null | undefined)?.element
  if (!element) return undefined
  const size = element.getChild('file-too-large', NS.HTTP_UPLOAD) ?? element.getChild('file-too-large')
  if (size) {
    const limit = Number(size.getChildText('max-file-size'))
    return limit > 0
      ? tooLarge(
          `Сервер принимает файлы до ${megabytes(limit)}. Этот больше – отправьте напрямую (P2P) или сожмите.`,
          limit,
        )
      : tooLarge('Сервер считает файл слишком большим.')
  }
  // Its own words mostly are English, and speak of the server: "quota" isn't this device's disk.
  const said = element.getChildText('text')?.trim() ?? ''
  const refused = (message: string) => new UploadError(/[а-яё]/i.test(said) ? said : message, { permanent: true })
  if (element.getChild('resource-constraint')) return new UploadError('На сервере сейчас нет места для файлов.')
  if (element.getChild('not-acceptable')) return refused('Сервер отказался принимать этот файл.')
  if (element.getChild('not-allowed') ?? element.getChild('forbidden'))
    return refused('Загрузка файлов запрещена сервером.')
  return undefined
}
