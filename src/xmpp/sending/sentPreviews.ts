interface Preview {
  url: string
  /** What its release gives back, in bytes; 0 while its message waits, for nothing could bring the file back. */
  frees: number
}

/** Some sixty photos or a dozen video notes. The page would keep all that left from here for as long as it is open. */
const KEPT_BYTES = 200 * 1024 * 1024
/** What is larger was picked: it lies on the disk, and would only push the others out. */
const LARGEST_IN_MEMORY = 25 * 1024 * 1024

/**
 * Object URLs of files that this device sent, by message id: they show without a download. The latest ones stand at the
 * end; whoever scrolls back to an earlier one gets it by its link.
 */
const previews = new Map<string, Preview>()

export const getBlobUrl = (messageId: string): string | undefined => previews.get(messageId)?.url

/** `size`: of a file that has left. */
export function rememberBlobUrl(messageId: string, url: string, size = 0): void {
  const earlier = getBlobUrl(messageId)
  if (earlier && earlier !== url) URL.revokeObjectURL(earlier)
  previews.delete(messageId)
  previews.set(messageId, { url, frees: size > LARGEST_IN_MEMORY ? 0 : size })
  let kept = 0
  for (const [id, preview] of [...previews].toReversed()) {
    kept += preview.frees
    if (kept <= KEPT_BYTES || preview.frees === 0) continue
    URL.revokeObjectURL(preview.url)
    previews.delete(id)
  }
}

export function revokeAllBlobUrls(): void {
  for (const { url } of previews.values()) URL.revokeObjectURL(url)
  previews.clear()
}
