/** Notes which section each content belongs to: by its name, its kind and its number. */
export function rebuildMids(mids: Map<string, string>, sdp: string): void {
  mids.clear()
  const lines = sdp.split(/\r?\n/)
  const midIn = (line: string) => (line.startsWith('a=mid:') ? line.slice(6).trim() : undefined)
  lines
    .flatMap((line) => midIn(line) ?? [])
    .forEach((mid, index) => {
      mids.set(mid, mid)
      mids.set(String(index), mid)
      const kind = ['audio', 'video'][index]
      if (kind) mids.set(kind, mid)
    })
  lines.forEach((line, index) => {
    const kind = /^m=(audio|video) /.exec(line)?.[1]
    const mid =
      kind &&
      lines
        .slice(index)
        .map(midIn)
        .find((found) => found !== undefined)
    if (kind && mid) mids.set(kind, mid)
  })
}

/** The section of a content, also for peers that name theirs by kind or number. */
export function midOfContent(mids: ReadonlyMap<string, string>, name: string): string {
  const known = mids.get(name)
  if (known !== undefined) return known
  if (name === 'audio' || name === '0') return '0'
  if (name === 'video' || name === '1') return mids.get('video') ?? mids.get('1') ?? '1'
  return name
}
