import { vi } from 'vitest'
import { prepareEncryptedUpload } from '@/media/transport/attachmentCipher'

/**
 * A file service for one test: what it answers, and how often it was asked. Object URLs are served too.
 * `vi.unstubAllGlobals` and `vi.restoreAllMocks` end it.
 */
export function fileService() {
  const local = new Map<string, Blob>()
  vi.spyOn(URL, 'createObjectURL').mockImplementation((blob) => {
    const url = `blob:${local.size}`
    local.set(url, blob as Blob)
    return url
  })
  const answers = new Map<string, () => Response>()
  let ready: Promise<unknown> = Promise.resolve()
  const asked: string[] = []
  vi.stubGlobal('fetch', async (url: string) => {
    const copy = local.get(url)
    if (copy) return new Response(await copy.arrayBuffer(), { headers: { 'content-type': copy.type } })
    asked.push(url)
    await ready
    return answers.get(url)?.() ?? new Response('', { status: 404 })
  })
  let served = 0
  return {
    /** Blobs by their object URL. */
    local,
    asked,
    answers,
    /** Nothing is answered until the returned function is called. */
    pause(): () => void {
      let resume = () => {}
      ready = new Promise<void>((resolve) => (resume = resolve))
      return () => resume()
    },
    /** Encrypts and serves a file; the answer is its link. */
    async holds(content: BlobPart): Promise<string> {
      const url = `https://share.test/${++served}.bin`
      const upload = await prepareEncryptedUpload(new Blob([content]))
      const bytes = await upload.uploadBlob.arrayBuffer()
      answers.set(url, () => new Response(bytes))
      return upload.finish(url)
    },
  }
}
