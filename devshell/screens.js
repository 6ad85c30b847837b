// Runs before the bridge: the screens, windows and programs of a made-up computer, which it can show and let hear.

/**
 * @param {{
 *   call: (member: string, args: unknown[]) => Promise<any>,
 *   on: (event: string) => (listener: (value: unknown) => unknown) => () => void,
 *   tell: (event: string, value: unknown) => void,
 * }} bridge
 */
function madeUpScreens({ call, on, tell }) {
  const desktop = madeUpDesktop(call)
  /** @typedef {{ id: string, name: string, kind: string, hue: number, bounds: { width: number, height: number } }} Source */
  /** @type {Source[]} */
  const SCREENS = [
    ...desktop.monitors,
    {
      id: 'window:7',
      name: 'Смета ремонта – Таблицы',
      kind: 'window',
      hue: 35,
      bounds: { width: 1200, height: 900 },
    },
  ]
  const PROGRAMS = [
    { token: 'app:player', label: 'Проигрыватель' },
    { token: 'app:browser', label: 'Браузер' },
  ]
  const CHUNK_MS = 10
  const FRAMES = 48 * CHUNK_MS

  /** A desktop with a clock, so that one sees whether it moves. @param {HTMLCanvasElement} canvas @param {Source} screen */
  function draw(canvas, { id, name, hue }) {
    const pen = canvas.getContext('2d')
    if (!pen) return
    const { width, height } = canvas
    const monitor = desktop.monitors.find((other) => other.id === id)
    const now = new Date()
    pen.fillStyle = `hsl(${hue} 35% 22%)`
    pen.fillRect(0, 0, width, height)
    pen.fillStyle = `hsl(${hue} 30% 88%)`
    pen.fillRect(width * 0.12, height * 0.14, width * 0.6, height * 0.62)
    pen.fillStyle = `hsl(${hue} 35% 30%)`
    for (let line = 0; line < 9; line++)
      pen.fillRect(
        width * 0.16,
        height * (0.21 + line * 0.055),
        width * (0.3 + ((line * 7) % 5) * 0.04),
        height * 0.018,
      )
    pen.fillStyle = `hsl(${hue} 60% 60%)`
    pen.fillRect(((now.getTime() % 4000) / 4000) * width, height * 0.84, width * 0.06, height * 0.04)
    pen.fillStyle = 'white'
    pen.font = `${height / 18}px sans-serif`
    pen.fillText(`${name} · ${now.toLocaleTimeString('ru-RU')}`, width * 0.12, height * 0.96)
    if (monitor && width === monitor.bounds.width) desktop.drawUse(pen, monitor)
  }

  /** @param {number} width @param {number} height */
  const canvasOf = (width, height) => Object.assign(document.createElement('canvas'), { width, height })

  /** @param {Source} screen */
  function thumbnail(screen) {
    const { width, height } = screen.bounds
    const canvas = canvasOf(320, Math.round((320 * height) / width))
    draw(canvas, screen)
    return canvas.toDataURL('image/jpeg', 0.8)
  }

  /** @param {Source} screen */
  function film(screen) {
    const canvas = canvasOf(screen.bounds.width, screen.bounds.height)
    const paint = () => draw(canvas, screen)
    paint()
    const stream = canvas.captureStream(30)
    desktop.seen.captures++
    const timer = setInterval(() => {
      if (stream.getVideoTracks().some(({ readyState }) => readyState === 'live')) return paint()
      clearInterval(timer)
      desktop.seen.captures--
    }, 33)
    return stream
  }

  /** @type {Source | undefined} */
  let prepared
  const devices = navigator.mediaDevices
  const ask = devices?.getDisplayMedia?.bind(devices)
  if (devices)
    devices.getDisplayMedia = async (options) => {
      const screen = prepared
      prepared = undefined
      return screen ? film(screen) : ask(options)
    }

  /** @type {Map<string, number>} */
  const tones = new Map()
  /** A tone of 440 Hz, in pieces as the shell sends them. @param {string} id @param {string} event */
  function startTone(id, event) {
    const begun = performance.now()
    let frame = 0
    const send = () => {
      for (; frame / 48 < performance.now() - begun + CHUNK_MS; frame += FRAMES) {
        const samples = new Int16Array(FRAMES * 2)
        for (let at = 0; at < FRAMES; at++)
          samples.fill(Math.sin(((frame + at) / 48000) * 440 * 2 * Math.PI) * 9000, at * 2, at * 2 + 2)
        tell(event, { id, pcm: new Uint8Array(samples.buffer) })
      }
    }
    tones.set(id, window.setInterval(send, CHUNK_MS))
  }

  return {
    listDisplaySources: async () =>
      (await call('listDisplaySources', [])) ??
      SCREENS.map((screen) => ({
        id: screen.id,
        name: screen.name,
        kind: screen.kind,
        thumbnail: thumbnail(screen),
        appIcon: null,
      })),
    ...desktop.members,
    /** @param {{ sourceId: string, trustedDisplayId?: string }} request */
    async prepareDisplayCapture(request) {
      const { sourceId, trustedDisplayId: granted } = request
      const ofGrant = desktop.monitors.find(({ displayId }) => displayId === granted)
      const screen = SCREENS.find(({ id }) => id === sourceId && (granted === undefined || id === ofGrant?.id))
      const ready = ((await call('prepareDisplayCapture', [request])) ?? true) && Boolean(screen)
      if (ready) prepared = screen
      return ready
    },
    listDisplayAudioApps: async () => (await call('listDisplayAudioApps', [])) ?? { supported: true, apps: PROGRAMS },
    displayAudioCapabilities: async () =>
      (await call('displayAudioCapabilities', [])) ?? { isolated: true, system: true },
    /** @param {{ id: string }} capture */
    async displayAudioStart(capture) {
      const answer = (await call('displayAudioStart', [capture])) ?? { ok: true, route: 'isolated' }
      if (answer.ok) startTone(capture.id, 'displayAudioPcm')
      return answer
    },
    /** @param {string} id */
    displayAudioStop(id) {
      clearInterval(tones.get(id))
      tones.delete(id)
      return call('displayAudioStop', [id])
    },
    /** The second program is silent. @param {{ id: string, token: string }} capture */
    async appSoundStart(capture) {
      const answer = (await call('appSoundStart', [capture])) ?? { ok: true }
      if (answer.ok && capture.token === PROGRAMS[0]?.token) startTone(capture.id, 'appSoundPcm')
      return answer
    },
    /** @param {string} id */
    appSoundStop(id) {
      clearInterval(tones.get(id))
      tones.delete(id)
      return call('appSoundStop', [id])
    },
    onAppSoundPcm: on('appSoundPcm'),
    onAppSoundEnd: on('appSoundEnd'),
    onDisplayAudioPcm: on('displayAudioPcm'),
    onDisplayAudioEnd: on('displayAudioEnd'),
    treDesktopHoldCapture: async () => (await call('treDesktopHoldCapture', [])) ?? crypto.randomUUID(),
    /** @param {unknown} token */
    treDesktopReleaseCapture: (token) => call('treDesktopReleaseCapture', [token]),
    /** @param {boolean} on_ */
    setCallMediaActive: (on_) => call('setCallMediaActive', [on_]),
  }
}

Object.assign(window, { madeUpScreens }) // for the bridge
