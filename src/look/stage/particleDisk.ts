/*
 * Draws the disk with WebGL as one batch of points. The seeds are uploaded once when the renderer
 * is created; after that a frame only sets uniforms, and the vertex shader works out every place
 * from seed and time. A renderer belongs to one life of its context: after a loss its program and
 * buffer are useless, and a new renderer has to be created.
 */
import type { Rgb } from '@/core/theme/colour'
import { createPlanetRandom } from '@/look/canvas/random'
import { DISK_FRAGMENT, DISK_VERTEX } from '@/look/stage/diskShaders'
import type { StageLook } from '@/look/stage/flights'
import type { StagePalette } from '@/look/stage/stagePalette'

const DISK_FIELD_OF_VIEW = 0.48
const DISK_DISTANCE = 2.35

export interface DiskRenderer {
  /** @param time in the disk, in seconds */
  render: (time: number, palette: StagePalette, look: StageLook) => void
  /** Asks for a context that was lost again. */
  restore: () => void
  /** Gives the graphics memory back. */
  dispose: () => void
}

function compileShader(gl: WebGLRenderingContext, type: number, source: string): WebGLShader | undefined {
  const shader = gl.createShader(type)
  if (!shader) return undefined
  gl.shaderSource(shader, source)
  gl.compileShader(shader)
  if (gl.getShaderParameter(shader, gl.COMPILE_STATUS)) return shader
  gl.deleteShader(shader)
  return undefined
}

/**
 * Returns undefined if either shader fails to compile or the two don't link, and deletes what it
 * had made by then.
 */
function linkProgram(gl: WebGLRenderingContext): WebGLProgram | undefined {
  const vertex = compileShader(gl, gl.VERTEX_SHADER, DISK_VERTEX)
  const fragment = compileShader(gl, gl.FRAGMENT_SHADER, DISK_FRAGMENT)
  const program = vertex && fragment && gl.createProgram()
  if (program) {
    gl.attachShader(program, vertex)
    gl.attachShader(program, fragment)
    gl.linkProgram(program)
  }
  // A program keeps the shaders that it was linked from.
  for (const shader of [vertex, fragment]) if (shader) gl.deleteShader(shader)
  if (!program || gl.getProgramParameter(program, gl.LINK_STATUS)) return program || undefined
  gl.deleteProgram(program)
  return undefined
}

function diskSeeds(count: number): Float32Array {
  const random = createPlanetRandom(20898)
  const seeds = new Float32Array(4 * count)
  // The first of each four numbers sets the radius. The power pushes it outward: 0.5 becomes about
  // 0.68, which the shader turns into a radius of 0.81 instead of 0.67.
  for (let i = 0; i < seeds.length; i++) seeds[i] = i % 4 ? random() : random() ** 0.55
  return seeds
}

/** Prepares a glowing disk of particles; nothing where the device can't draw it. */
export function createDiskRenderer(canvas: HTMLCanvasElement, count: number): DiskRenderer | undefined {
  const gl = canvas.getContext('webgl', { alpha: true, premultipliedAlpha: true, antialias: false, depth: false })
  // A canvas hands out the same context each time it is asked, so this one may have been lost
  // earlier.
  if (!gl || gl.isContextLost()) return undefined
  // Fetched now, since a lost context gives no extensions.
  const loss = gl.getExtension('WEBGL_lose_context')
  const program = linkProgram(gl)
  const buffer = program && gl.createBuffer()
  if (!program || !buffer) return undefined

  gl.useProgram(program)
  gl.bindBuffer(gl.ARRAY_BUFFER, buffer)
  gl.bufferData(gl.ARRAY_BUFFER, diskSeeds(count), gl.STATIC_DRAW)
  const seed = gl.getAttribLocation(program, 'aSeed')
  gl.enableVertexAttribArray(seed)
  gl.vertexAttribPointer(seed, 4, gl.FLOAT, false, 0, 0)
  gl.disable(gl.DEPTH_TEST)
  gl.enable(gl.BLEND)
  // Light adds up where particles overlap, so they need neither sorting nor a depth buffer.
  gl.blendFunc(gl.ONE, gl.ONE)

  const places = new Map<string, WebGLUniformLocation | null>()
  const place = (name: string) => {
    // A uniform that isn't found is stored as null too, hence the test with `has`; WebGL ignores
    // values set at a null location.
    if (!places.has(name)) places.set(name, gl.getUniformLocation(program, name))
    return places.get(name) ?? null
  }
  const setNumber = (name: string, value: number) => gl.uniform1f(place(name), value)
  const setColour = (name: string, [red, green, blue]: Rgb) =>
    gl.uniform3f(place(name), red / 255, green / 255, blue / 255)

  return {
    render(time, { accent, secondary, paper, silver }, { tilt, dust }) {
      if (gl.isContextLost()) return
      // The canvas may have been resized since the last frame, and the viewport doesn't follow by
      // itself.
      gl.viewport(0, 0, canvas.width, canvas.height)
      gl.clearColor(0, 0, 0, 0)
      gl.clear(gl.COLOR_BUFFER_BIT)
      setNumber('uTime', time)
      setNumber('uFocal', 1 / Math.tan(DISK_FIELD_OF_VIEW / 2))
      setNumber('uDist', DISK_DISTANCE)
      setNumber('uTilt', tilt)
      setNumber('uDust', dust)
      setNumber('uAspect', canvas.width / Math.max(1, canvas.height))
      setColour('uAccent', accent)
      setColour('uSecondary', secondary)
      setColour('uPaper', paper)
      setColour('uSilver', silver)
      gl.drawArrays(gl.POINTS, 0, count)
    },
    restore: () => loss?.restoreContext(),
    dispose() {
      // Losing the context on purpose frees its memory without waiting for garbage collection. It
      // also fires webglcontextlost, so whoever listens for that must stop listening first.
      if (!gl.isContextLost()) {
        gl.deleteBuffer(buffer)
        gl.deleteProgram(program)
      }
      loss?.loseContext()
    },
  }
}
