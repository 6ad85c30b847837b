/** Object URLs of files that this device sent, by message id: they show without a download. */
const blobUrlCache = new Map<string, string>()

export const getBlobUrl = (messageId: string): string | undefined => blobUrlCache.get(messageId)

export function rememberBlobUrl(messageId: string, url: string): void {
  const earlier = blobUrlCache.get(messageId)
  if (earlier && earlier !== url) URL.revokeObjectURL(earlier)
  blobUrlCache.set(messageId, url)
}

export function revokeAllBlobUrls(): void {
  for (const url of blobUrlCache.values()) URL.revokeObjectURL(url)
  blobUrlCache.clear()
}
