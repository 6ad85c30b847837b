/** Keys by their place on the keyboard, as browsers name them, with the numbers that Windows gives them. */
const CODES: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  NumpadEnter: 13,
  Pause: 19,
  CapsLock: 20,
  Escape: 27,
  Space: 32,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  PrintScreen: 44,
  Insert: 45,
  Delete: 46,
  MetaLeft: 91,
  MetaRight: 92,
  ContextMenu: 93,
  NumpadMultiply: 106,
  NumpadAdd: 107,
  NumpadSubtract: 109,
  NumpadDecimal: 110,
  NumpadDivide: 111,
  NumLock: 144,
  ScrollLock: 145,
  ShiftLeft: 160,
  ShiftRight: 161,
  ControlLeft: 162,
  ControlRight: 163,
  AltLeft: 164,
  AltRight: 165,
  Semicolon: 186,
  Equal: 187,
  Comma: 188,
  Minus: 189,
  Period: 190,
  Slash: 191,
  Backquote: 192,
  BracketLeft: 219,
  Backslash: 220,
  BracketRight: 221,
  Quote: 222,
}

const deskKeyCodes = new Map(Object.entries(CODES))
const addRow = (name: string, first: string, last: string, number: number) => {
  for (let code = first.charCodeAt(0); code <= last.charCodeAt(0); code++)
    deskKeyCodes.set(name + String.fromCharCode(code), number + code - first.charCodeAt(0))
}
addRow('Key', 'A', 'Z', 65)
addRow('Digit', '0', '9', 48)
addRow('Numpad', '0', '9', 96)
for (let number = 1; number <= 12; number++) deskKeyCodes.set(`F${number}`, 111 + number)

/** Null for keys that are never passed on. */
export const deskKeyCode = (name: string): number | null => deskKeyCodes.get(name) ?? null
