/** Cuts these signs off the end. A pattern like /-+$/ begins anew at each sign: a row of thousands would take minutes. */
export function withoutEnd(text: string, signs: string): string {
  let end = text.length
  while (end > 0 && signs.includes(text[end - 1]!)) end--
  return text.slice(0, end)
}
