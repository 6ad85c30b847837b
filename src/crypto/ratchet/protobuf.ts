import { concatBytes, type Bytes } from '@/core/bytes'

const VARINT = 0
const BYTES = 2

function varint(value: number): number[] {
  const out: number[] = []
  for (; value > 127; value = Math.floor(value / 128)) out.push((value % 128) | 128)
  return [...out, value]
}

/**
 * Writes a flat message from its fields in order. Only absent values are left out: peers refuse a message that lacks a
 * field because its value is 0.
 */
export function encodeFields(fields: [field: number, value: number | Uint8Array | undefined][]): Bytes {
  return concatBytes(
    ...fields.flatMap(([field, value]) => {
      if (value === undefined) return []
      if (typeof value === 'number') return [Uint8Array.from([...varint(field * 8 + VARINT), ...varint(value)])]
      return [Uint8Array.from([...varint(field * 8 + BYTES), ...varint(value.length)]), value]
    }),
  )
}

export interface Fields {
  /** An unsigned 32-bit number; absent also when the field has another type. */
  number(field: number): number | undefined
  /** Empty when the field is absent or has another type. */
  bytes(field: number): Bytes
}

const endsEarly = () => new Error('InvalidMessage: the message ends early')

/** Reads a flat message; of a repeated field the last value counts. */
export function decodeFields(message: Bytes): Fields {
  const numbers = new Map<number, number>()
  const texts = new Map<number, Bytes>()
  let at = 0

  const take = (length: number): Bytes => {
    if (length > message.length - at) throw endsEarly()
    at += length
    return message.slice(at - length, at)
  }
  const readVarint = (): number => {
    let value = 0
    for (let shift = 0; shift < 70; shift += 7) {
      const byte = message[at++]
      if (byte === undefined) throw endsEarly()
      if (shift < 32) value |= (byte & 127) << shift
      if (byte < 128) return value >>> 0
    }
    throw new Error('InvalidMessage: a number is too long')
  }

  while (at < message.length) {
    const tag = readVarint()
    const field = tag >>> 3
    const type = tag & 7
    if (type === VARINT) numbers.set(field, readVarint())
    else if (type === BYTES) texts.set(field, take(readVarint()))
    else if (type === 1) take(8)
    else if (type === 5) take(4)
    else throw new Error('InvalidMessage: a field has an unknown type')
  }
  return { number: (field) => numbers.get(field), bytes: (field) => texts.get(field) ?? new Uint8Array() }
}
