/*
 * Runs the stage: it owns the current look, the clocks and the sizes, and paints both canvases
 * from them. While frames come, each one eases the look toward the target and moves the clocks on;
 * at rest, changes of look, theme or size are painted once, at once. The disk may vanish and
 * return at any time, so each paint asks for its renderer anew.
 */
import { windowMode } from '@/core/window/windowMode'
import { animate } from '@/look/canvas/frameLoop'
import { isMotionLight, isMotionOff, reducedMotion } from '@/look/canvas/motion'
import { onThemeSnapshot, themeSnapshot } from '@/look/canvas/themeSnapshot'
import type { StageLook } from '@/look/stage/flights'
import { createDiskRenderer, type DiskRenderer } from '@/look/stage/particleDisk'
import { drawPlanetSphere, fibonacciSphere } from '@/look/stage/planetSphere'
import { stagePalette } from '@/look/stage/stagePalette'

/**
 * Limits the pixels to fill: on a screen of ratio 2, a stage 400 wide gets 700 pixels, not 800.
 */
const STAGE_MAX_PIXEL_RATIO = 1.75

interface Stage {
  /** Moves there within half a second, or at once while nothing moves. */
  fly: (target: StageLook) => void
  stop: () => void
}

/**
 * A `part` of 0 stays at `now` and 1 reaches the target; anything between keeps every value
 * between the two.
 */
function approach(now: StageLook, target: StageLook, part: number): StageLook {
  const entries = Object.entries(now).map(([name, value]) => {
    const goal = target[name as keyof StageLook]
    return [name, value + (goal - value) * part]
  })
  return Object.fromEntries(entries) as StageLook
}

/** Draws the disk on its canvas and hears when the device takes it away or gives it back. */
function followDisk(canvas: HTMLCanvasElement, particles: number, redraw: () => void) {
  let renderer: DiskRenderer | undefined = createDiskRenderer(canvas, particles)
  let restoring: ReturnType<typeof setTimeout> | undefined
  const lost = (event: Event) => {
    event.preventDefault() // else it never comes back
    // The old renderer is kept for its `restore`, while paints from here on go without a disk and
    // its shadow.
    const gone = renderer
    renderer = undefined
    redraw()
    // Waits until the event is over, as only then does the browser know that the context may come
    // back. `stop` can still cancel it.
    restoring = setTimeout(() => gone?.restore())
  }
  const restored = () => {
    renderer = createDiskRenderer(canvas, particles)
    redraw()
  }
  canvas.addEventListener('webglcontextlost', lost)
  canvas.addEventListener('webglcontextrestored', restored)
  return {
    renderer: () => renderer,
    stop() {
      // Listeners go before the disposal, which loses the context itself and would otherwise set
      // off a new request for it.
      clearTimeout(restoring)
      canvas.removeEventListener('webglcontextlost', lost)
      canvas.removeEventListener('webglcontextrestored', restored)
      renderer?.dispose()
    },
  }
}

/**
 * Draws a planet of points, and a glowing disk behind it where there is a canvas for that.
 * @param host both canvases fill it; its `data-running` tells whether anything moves
 */
export function startStage(
  host: HTMLElement,
  canvas: HTMLCanvasElement,
  diskCanvas: HTMLCanvasElement | null,
  first: StageLook,
): Stage {
  const context = canvas.getContext('2d')
  if (!context) return { fly() {}, stop() {} }
  // A host without a size yet counts as 1280 by 720, which isn't small.
  const small = isMotionLight() || Math.min(host.clientWidth || 1280, host.clientHeight || 720) < 720
  const points = fibonacciSphere(diskCanvas ? (small ? 900 : 1600) : 720)
  const scale = diskCanvas ? 0.32 : 0.46
  let palette = stagePalette(themeSnapshot())
  let [look, target] = [first, first]
  let running = false
  let [width, height, diskTime, sphereTime, spin] = [0, 0, 0, 0, 0]

  const paint = () => {
    // Both are 0 until the observer first reports, and while the host is hidden.
    if (!width || !height) return
    const still = isMotionOff() || reducedMotion().matches
    const renderer = disk?.renderer()
    renderer?.render(still ? 0 : diskTime, palette, look)
    context.clearRect(0, 0, width, height)
    const radius = Math.min(width, height) * scale * look.radius
    const moment = still ? { spin: 0, time: 0 } : { spin, time: sphereTime }
    const planet = { x: width / 2, y: height / 2, radius, ...moment }
    drawPlanetSphere(context, points, planet, look, palette, renderer !== undefined)
  }
  // `paint` reads this constant, so it must not run before this line is done.
  const disk = diskCanvas ? followDisk(diskCanvas, small ? 9000 : 18000, () => paint()) : undefined
  const run = (on: boolean) => {
    running = on
    host.dataset.running = String(on)
  }

  // Setting a canvas's size wipes it and resets its transform, so the scale is set again and
  // everything is repainted. After that, drawing is in CSS pixels.
  const box = new ResizeObserver(() => {
    ;[width, height] = [host.clientWidth, host.clientHeight]
    const ratio = Math.min(devicePixelRatio || 1, STAGE_MAX_PIXEL_RATIO)
    const [wide, high] = [Math.max(1, Math.round(width * ratio)), Math.max(1, Math.round(height * ratio))]
    Object.assign(canvas, { width: wide, height: high })
    if (diskCanvas && (diskCanvas.width !== wide || diskCanvas.height !== high))
      Object.assign(diskCanvas, { width: wide, height: high })
    context.setTransform(ratio, 0, 0, ratio, 0, 0)
    paint()
  })
  run(false)
  box.observe(host)
  const stopLook = onThemeSnapshot((snapshot) => {
    palette = stagePalette(snapshot)
    if (!running) paint()
  })
  const stopFrames = animate(host, {
    fps: { full: 30, light: 30 },
    longestStep: 0.1,
    draw(seconds, light) {
      if (!running) run(true)
      // Depends on the time passed, not on the number of frames: after half a second about 95
      // percent of the way is done, at any frame rate.
      look = approach(look, target, 1 - Math.exp(-6 * seconds))
      const passed = light ? 0.55 * seconds : seconds
      // Added up step by step, so a change of speed doesn't make the particles jump.
      diskTime += look.orbitSpeed * passed
      sphereTime += passed
      spin = (spin + look.spinSpeed * passed) % (2 * Math.PI)
      paint()
    },
    rest() {
      run(false)
      // No more frames will finish the easing, so it ends here.
      look = target
      if (windowMode() === 'shown') paint()
    },
  })

  return {
    fly(next) {
      target = next
      // The next frame eases toward the new target; without frames the look jumps there.
      if (running) return
      look = next
      paint()
    },
    stop() {
      stopFrames()
      stopLook()
      box.disconnect()
      disk?.stop()
    },
  }
}
