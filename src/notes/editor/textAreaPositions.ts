/* A text area counts a line end as one character; a text from Windows has two. */

export const shownText = (body: string): string => (body.includes('\r') ? body.replace(/\r\n?/g, '\n') : body)

export function toBodyPosition(body: string, shown: number): number {
  let at = shown
  for (let end = body.indexOf('\r\n'); end >= 0 && end < at; end = body.indexOf('\r\n', end + 2)) at++
  return at
}

export function toShownPosition(body: string, at: number): number {
  let ends = 0
  for (let end = body.indexOf('\r\n'); end >= 0 && end + 1 < at; end = body.indexOf('\r\n', end + 2)) ends++
  return at - ends
}
