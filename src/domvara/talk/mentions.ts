/** Whether a text calls somebody: "@" and his name, and neither is part of a longer word. */
export function mentionsName(text: string, name: string): boolean {
  const called = name.trim().replace(/[\\^$.*+?()[\]{}|/]/g, String.raw`\$&`)
  return called !== '' && new RegExp(String.raw`(?<![\p{L}\p{N}_])@${called}(?![\p{L}\p{N}_])`, 'iu').test(text)
}
