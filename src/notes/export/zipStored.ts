/*
 * Builds a ZIP archive in memory, with the files stored as they are. For each entry it writes a
 * local header, the name and the data, and at the same time gathers a directory record that points
 * back to that header. The directory and a closing record follow after the last file, so the
 * running offset must match the bytes written so far.
 */
import { type Bytes, concatBytes } from '@/core/bytes'

interface ZipEntry {
  name: string
  data: Uint8Array
  time: Date
}

/**
 * Each slot holds the result of eight bit steps for one byte, so `crc32` needs one lookup a byte.
 * Byte 128 shifts down to 1 in seven steps, and the eighth leaves exactly the polynomial.
 * `Uint32Array` turns negative results of `^` into unsigned values.
 */
const CRC_TABLE = Uint32Array.from({ length: 256 }, (_, byte) => {
  let value = byte
  for (let bit = 0; bit < 8; bit++) value = value & 1 ? (value >>> 1) ^ 0xed_b8_83_20 : value >>> 1
  return value
})

export function crc32(data: Uint8Array): number {
  let crc = 0xff_ff_ff_ff
  for (const byte of data) crc = (crc >>> 8) ^ CRC_TABLE[(crc ^ byte) & 0xff]!
  // `>>> 0` makes the signed result of `^` unsigned. Empty data gives 0.
  return (crc ^ 0xff_ff_ff_ff) >>> 0
}

/** The local time, in steps of two seconds. */
function dosDateTime(time: Date): { clock: number; date: number } {
  // 14:30:10 on 5 March 2024 packs to clock 28672 + 960 + 5 = 29637 and date 22528 + 96 + 5 =
  // 22629. Only the lower year is limited here; the caller keeps the upper one.
  const year = Math.max(1980, time.getFullYear())
  return {
    clock: time.getHours() * 2048 + time.getMinutes() * 32 + Math.floor(time.getSeconds() / 2),
    date: (year - 1980) * 512 + (time.getMonth() + 1) * 32 + time.getDate(),
  }
}

/** Fields of two or four bytes, the lowest first. */
function header(fields: readonly [size: 2 | 4, value: number][]): Bytes {
  const bytes = new Uint8Array(fields.reduce((length, [size]) => length + size, 0))
  const view = new DataView(bytes.buffer)
  let at = 0
  for (const [size, value] of fields) {
    if (size === 2) view.setUint16(at, value, true)
    else view.setUint32(at, value, true)
    at += size
  }
  return bytes
}

const MAX_ENTRIES = 0xff_ff
const MAX_BYTES = 0xff_ff_ff_ff
/**
 * This flag marks names as UTF-8, which is what `TextEncoder` produces; Cyrillic names depend on
 * it.
 */
const UTF8_NAMES = 0x08_00

/** An archive without compression. */
export function zipStored(entries: readonly ZipEntry[]): Bytes {
  if (entries.length > MAX_ENTRIES) throw new Error('too many files for one archive')
  const parts: Uint8Array[] = []
  const directory: Uint8Array[] = []
  let offset = 0
  for (const { name, data, time } of entries) {
    const fileName = new TextEncoder().encode(name)
    const { clock, date } = dosDateTime(time)
    // The local header and the directory record share these fields in this order. The length
    // stands twice because packed and unpacked size are equal.
    const common: [2 | 4, number][] = [
      [2, 20],
      [2, UTF8_NAMES],
      [2, 0],
      [2, clock],
      [2, date],
      [4, crc32(data)],
      [4, data.length],
      [4, data.length],
      [2, fileName.length],
      [2, 0],
    ]
    const local = header([[4, 0x04_03_4b_50], ...common])
    parts.push(local, fileName, data)
    const rest: [2 | 4, number][] = [
      [2, 0],
      [2, 0],
      [2, 0],
      [4, 0],
      [4, offset],
    ]
    directory.push(header([[4, 0x02_01_4b_50], [2, 20], ...common, ...rest]), fileName)
    // This must come after the directory record, which needs the start of this entry. A 4-byte
    // name with 10 bytes of data moves the offset by 30 + 4 + 10 = 44.
    offset += local.length + fileName.length + data.length
    if (offset > MAX_BYTES) throw new Error('too much for one archive')
  }
  const size = directory.reduce((length, part) => length + part.length, 0)
  const end = header([
    [4, 0x06_05_4b_50],
    [2, 0],
    [2, 0],
    [2, entries.length],
    [2, entries.length],
    [4, size],
    [4, offset],
    [2, 0],
  ])
  return concatBytes(...parts, ...directory, end)
}
