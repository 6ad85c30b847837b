/** x, y and z of each particle, one after another. Shapes are built around 0 and fit in a sphere of radius 1 or so. */
export type ParticleBuffer = Float32Array

export function setParticle(buffer: ParticleBuffer, i: number, x: number, y: number, z: number): void {
  buffer[3 * i] = x
  buffer[3 * i + 1] = y
  buffer[3 * i + 2] = z
}

const GOLDEN_ANGLE = Math.PI * (3 - Math.sqrt(5))

/** Point i of n that are spread evenly over a sphere of radius 1, from the top to the bottom. */
export function fibonacciPoint(i: number, n: number): [x: number, y: number, z: number] {
  const y = 1 - (2 * i) / Math.max(1, n - 1)
  const r = Math.sqrt(Math.max(0, 1 - y * y))
  return [Math.cos(i * GOLDEN_ANGLE) * r, y, Math.sin(i * GOLDEN_ANGLE) * r]
}
