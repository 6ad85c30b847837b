// Runs before screens.js: the monitors of the made-up computer, and a mouse and keyboard that others can use from afar.

/**
 * Stricter than a real shell, so that the program's mistakes show: it takes input only while that is switched on and
 * for the screen in use, and whatever is pressed stays pressed until somebody releases it.
 * @param {(member: string, args: unknown[]) => Promise<any>} call
 */
function madeUpDesktop(call) {
  const monitors = [
    {
      id: 'screen:1:0',
      name: 'Монитор 1',
      kind: 'screen',
      hue: 215,
      displayId: '1',
      bounds: { x: 0, y: 0, width: 1280, height: 720 },
    },
    {
      id: 'screen:2:0',
      name: 'Монитор 2',
      kind: 'screen',
      hue: 150,
      displayId: '2',
      bounds: { x: -1024, y: 0, width: 1024, height: 768 },
    },
  ]
  /** Of each monitor, in parts of its size. */
  const BUTTON = { x: 0.76, y: 0.14, width: 0.16, height: 0.1 }
  const POINTER_BUTTONS = ['левая кнопка', 'правая кнопка', 'средняя кнопка']
  /** @type {Record<number, string>} */
  const KEYS = { 8: 'Backspace', 9: 'Tab', 13: 'Enter', 27: 'Esc', 32: 'Пробел', 91: 'Win', 92: 'Win' }
  Object.assign(KEYS, { 160: 'Shift', 161: 'Shift', 162: 'Ctrl', 163: 'Ctrl', 164: 'Alt', 165: 'Alt' })
  const HOLDS_BACK_TEXT = ['Ctrl', 'Alt', 'Win']

  /** What everybody sees on its screens; tests read it here. */
  const seen = {
    pointer: { x: 640, y: 360 },
    /** @type {string[]} the names of keys and buttons */
    pressed: [],
    text: '',
    clicks: 0,
    wheel: 0,
    /** How many pictures of its screens are being taken. */
    captures: 0,
  }
  Object.assign(window, { madeUpComputer: seen })

  let armed = false
  let armings = 0
  let used = ''
  /** @type {{ expiresAt: number, sourceId: string } | undefined} */
  let grant

  /** @param {string} name @param {boolean} down */
  function press(name, down) {
    seen.pressed = seen.pressed.filter((other) => other !== name)
    if (down) seen.pressed.push(name)
  }

  /** @param {number} vk @param {boolean} down */
  function key(vk, down) {
    const character = vk === 32 ? ' ' : vk >= 48 && vk <= 90 ? String.fromCharCode(vk) : ''
    press(KEYS[vk] ?? (character || `клавиша ${vk}`), down)
    if (!down || HOLDS_BACK_TEXT.some((name) => seen.pressed.includes(name))) return
    if (vk === 8) seen.text = seen.text.slice(0, -1)
    else seen.text += seen.pressed.includes('Shift') ? character : character.toLowerCase()
  }

  /** @param {{ x: number, y: number, width: number, height: number }} area @param {{ x: number, y: number }} point */
  const holds = (area, { x, y }) => x >= area.x && y >= area.y && x < area.x + area.width && y < area.y + area.height

  const onButton = () =>
    monitors.some(({ bounds }) =>
      holds(BUTTON, {
        x: (seen.pointer.x - bounds.x) / bounds.width,
        y: (seen.pointer.y - bounds.y) / bounds.height,
      }),
    )

  /** @param {any} record */
  function take(record) {
    const releases = record.op === 'key' ? !record.down : record.op === 'click' && record.b % 2 === 0
    if (!armed || (grant && Date.now() >= grant.expiresAt && !releases)) return
    if (record.op === 'key') return key(record.vk, record.down)
    if (record.op === 'text') return void (seen.text += record.text)
    const screen = monitors.find(({ id }) => id === (grant?.sourceId ?? used))
    if (!screen || !holds(screen.bounds, record)) return
    seen.pointer = { x: record.x, y: record.y }
    if (record.op === 'wheel') seen.wheel += record.dy
    if (record.op !== 'click') return
    press(POINTER_BUTTONS[(record.b - 1) >> 1] ?? '?', !releases)
    if (record.b === 2 && onButton()) seen.clicks++
  }

  /** What has been done at this computer. @param {CanvasRenderingContext2D} pen @param {typeof monitors[0]} monitor */
  function drawUse(pen, { bounds, hue }) {
    const { width, height } = bounds
    pen.fillStyle = `hsl(${hue + 120 + seen.clicks * 75} 75% 45%)`
    pen.fillRect(width * BUTTON.x, height * BUTTON.y, width * BUTTON.width, height * BUTTON.height)
    pen.fillStyle = 'white'
    pen.font = `${height / 28}px sans-serif`
    pen.fillText(`Нажатий: ${seen.clicks}`, width * (BUTTON.x + 0.02), height * (BUTTON.y + 0.065))
    pen.fillText(`Колесо: ${seen.wheel}`, width * BUTTON.x, height * 0.32)
    seen.pressed.forEach((name, at) => pen.fillText(name, width * BUTTON.x, height * (0.4 + at * 0.05)))
    pen.fillStyle = 'black'
    pen.fillText(seen.text.slice(-48), width * 0.14, height * 0.73)
    const x = seen.pointer.x - bounds.x
    const y = seen.pointer.y - bounds.y
    pen.beginPath()
    for (const [right, down] of [
      [0, 0],
      [0, 22],
      [6, 17],
      [15, 16],
    ])
      pen.lineTo(x + (right ?? 0), y + (down ?? 0))
    pen.closePath()
    pen.fill()
    pen.strokeStyle = 'white'
    pen.stroke()
  }

  return {
    monitors,
    seen,
    drawUse,
    members: {
      linkScreens: async () =>
        (await call('linkScreens', [])) ??
        monitors.map(({ id, name, bounds, displayId }) => ({ id, name, bounds, displayId })),
      /** @param {string} id */
      linkUseScreen(id) {
        used = id
        return call('linkUseScreen', [id])
      },
      /** @param {boolean} on @param {typeof grant} trusted */
      async linkArm(on, trusted) {
        const mine = ++armings
        if (!on) armed = false
        const answer = (await call('linkArm', trusted ? [on, trusted] : [on])) ?? on
        if (on && answer === true && mine === armings) {
          armed = true
          grant = trusted
        }
        return answer
      },
      /** @param {unknown} record */
      linkInput(record) {
        take(record)
        return call('linkInput', [record])
      },
    },
  }
}

Object.assign(window, { madeUpDesktop }) // for screens.js
