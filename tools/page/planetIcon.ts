/*
 * Places dots around a centre at 0, 0, in units of a picture 128 wide with y growing downwards,
 * then scales them, turns them into pixels and encodes those as a PNG with no more than zlib. The
 * plugin draws the picture anew for each request to the development server, emits it as a file in
 * a build, and links it from the page in both.
 */
import { crc32, deflateSync } from 'node:zlib'
import type { Plugin } from 'vite'

const FILE = 'icon-planet-dots.png'
const SIZE = 128
const GOLD = [214, 173, 96] as const
const LIGHT = [244, 217, 156] as const

interface Dot {
  x: number
  y: number
  radius: number
  /** From 0, gold, to 1, its light shade. */
  light: number
}

/**
 * About 137.5 degrees: turned by this from one dot to the next, the dots don't line up in columns.
 */
const GOLDEN_ANGLE = Math.PI * (3 - Math.sqrt(5))

/** The near half of a ball of evenly spread dots, lit from the upper left. */
function planet(count: number, radius: number): Dot[] {
  return Array.from({ length: count }, (_, n) => {
    // Equal steps in height cut a ball into rings of equal area, hence the even spread. The half
    // step keeps off the poles: for 190 dots y runs from 0.995 to -0.995.
    const y = 1 - (2 * (n + 0.5)) / count
    const around = Math.sqrt(1 - y * y)
    const x = around * Math.cos(n * GOLDEN_ANGLE)
    const near = around * Math.sin(n * GOLDEN_ANGLE)
    // On the unit ball this sum is at most 0.81, so the light stays within 0 and 1.
    const light = Math.max(0, 0.5 * near - 0.4 * x - 0.5 * y)
    return { x: x * radius, y: y * radius, radius: near > 0 ? 2 + 2.4 * near : 0, light }
  })
}

/** A tilted orbit, hidden where it passes behind the planet. */
function orbit(count: number, radius: number, hiddenWithin: number): Dot[] {
  return Array.from({ length: count }, (_, n) => {
    const angle = (2 * Math.PI * n) / count
    const [along, across] = [radius * Math.cos(angle), 0.26 * radius * Math.sin(angle)]
    // Turns the flat ellipse by about 23 degrees, right end up: 60, 0 comes to 55.2, -23.4.
    const [x, y] = [0.92 * along + 0.39 * across, -0.39 * along + 0.92 * across]
    const hidden = across < 0 && Math.hypot(x, y) < hiddenWithin
    return { x, y, radius: hidden ? 0 : 2.6, light: 1 }
  })
}

/** Red, green, blue and opacity of every pixel. */
function draw(dots: readonly Dot[], size: number): Buffer {
  const pixels = Buffer.alloc(size * size * 4)
  const scale = size / SIZE
  for (const { light, ...dot } of dots) {
    const [x, y, radius] = [dot.x * scale, dot.y * scale, dot.radius * scale]
    const [left, top] = [Math.floor(size / 2 + x - radius - 1), Math.floor(size / 2 + y - radius - 1)]
    for (let py = top; py <= top + 2 * radius + 3; py++)
      for (let px = left; px <= left + 2 * radius + 3; px++) {
        const away = Math.hypot(px + 0.5 - size / 2 - x, py + 0.5 - size / 2 - y)
        // Opacity falls from full to none across one pixel at the rim: with radius 2.6, a pixel
        // centre 2.6 away gets half.
        const cover = Math.max(0, Math.min(1, radius - away + 0.5)) * 255
        const at = (py * size + px) * 4
        // The most opaque dot takes the pixel, unblended; on a tie the earlier one keeps it.
        // Without the bounds, px = -1 would colour the end of the row above.
        if (px < 0 || py < 0 || px >= size || py >= size || cover <= pixels[at + 3]!) continue
        pixels.set([...GOLD.map((gold, part) => gold + light * (LIGHT[part]! - gold)), cover], at)
      }
  }
  return pixels
}

function chunk(type: string, content: Buffer): Buffer {
  // The checksum covers type and content, the length counts the content alone.
  const body = Buffer.concat([Buffer.from(type, 'latin1'), content])
  const length = Buffer.alloc(4)
  length.writeUInt32BE(content.length)
  const check = Buffer.alloc(4)
  check.writeUInt32BE(crc32(body))
  return Buffer.concat([length, body, check])
}

function png(pixels: Buffer, size: number): Buffer {
  const head = Buffer.alloc(13)
  head.writeUInt32BE(size, 0)
  head.writeUInt32BE(size, 4)
  head.set([8, 6], 8) // eight bits for each of four parts
  const rows = Array.from({ length: size }, (_, y) => [
    Buffer.alloc(1), // no filter
    pixels.subarray(y * size * 4, (y + 1) * size * 4),
  ])
  const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
  const content = deflateSync(Buffer.concat(rows.flat()))
  return Buffer.concat([signature, chunk('IHDR', head), chunk('IDAT', content), chunk('IEND', Buffer.alloc(0))])
}

/** The planet as a picture of so many pixels each way. */
export const planetPng = (size = SIZE): Buffer => png(draw([...orbit(60, 60, 42), ...planet(190, 38)], size), size)

/** Draws the page's icon, a planet of dots. */
export const planetIcon = (): Plugin => ({
  name: 'planet-icon',
  configureServer({ middlewares }) {
    middlewares.use(`/${FILE}`, (_request, response) =>
      response.setHeader('Content-Type', 'image/png').end(planetPng()),
    )
  },
  generateBundle() {
    this.emitFile({ type: 'asset', fileName: FILE, source: planetPng() })
  },
  transformIndexHtml: () => [
    { tag: 'link', injectTo: 'head', attrs: { rel: 'icon', type: 'image/png', href: `./${FILE}` } },
  ],
})
