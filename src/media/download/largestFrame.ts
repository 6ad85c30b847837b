const view = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)

/** A browser makes room for a first frame that is larger than the picture's head says. */
function gifFrame(bytes: Uint8Array): number {
  const at = (place: number) => bytes[place] ?? 0
  let place = 13 + (at(10) & 0x80 ? 6 * 2 ** (at(10) & 7) : 0) // behind the colours
  while (at(place) === 0x21) {
    place += 2
    while (at(place) > 0) place += at(place) + 1
    place++
  }
  if (at(place) !== 0x2c || place + 9 > bytes.length) return Infinity
  const [left, top, width, height] = [1, 3, 5, 7].map((field) => view(bytes).getUint16(place + field, true))
  return (left! + width!) * (top! + height!)
}

/** Readers disagree about which head comes first, and one may hide behind another: the largest counts. */
function jpegFrame(bytes: Uint8Array): number {
  const fields = view(bytes)
  let pixels = 0
  for (let place = 0; place + 9 < bytes.length; place++) {
    if (bytes[place] !== 0xff || (bytes[place + 1]! & 0xf0) !== 0xc0) continue
    // A head is as long as its colours ask for; the tables of the same family aren't.
    if (fields.getUint16(place + 2) === 8 + 3 * bytes[place + 9]!)
      pixels = Math.max(pixels, fields.getUint16(place + 5) * fields.getUint16(place + 7))
  }
  return pixels
}

/** How many pixels a browser would draw, whatever the picture's head says; 0 where the head is always right. */
export const largestFrame = (bytes: Uint8Array, type: string): number =>
  type === 'gif' ? gifFrame(bytes) : type === 'jpeg' ? jpegFrame(bytes) : 0
