const SEQUENCE_PARAMETERS = 7

const hex = (byte: number) => byte.toString(16).padStart(2, '0')

/** The codec's name as the first set of sequence parameters gives it: profile, constraints and level. */
export function avcCodecFromSps(bytes: Uint8Array): string | undefined {
  for (let at = 0; at + 6 < bytes.length; at++) {
    const [zero, zeroToo, one, header, ...level] = bytes.subarray(at, at + 7)
    if (zero === 0 && zeroToo === 0 && one === 1 && (header! & 31) === SEQUENCE_PARAMETERS)
      return `avc1.${level.map(hex).join('')}`
  }
  return undefined
}
