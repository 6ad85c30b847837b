// Runs in the page before its own script: the shell's bridge, whose calls travel over one socket to server.ts.
;(() => {
  const { token = '', members = '' } = document.currentScript?.dataset ?? {}
  const socket = new WebSocket(`ws://${location.host}/shell?token=${token}`)
  /** @type {(string | Uint8Array<ArrayBuffer>)[]} */
  const early = []
  socket.onopen = () => early.forEach((frame) => socket.send(frame))
  /** @param {string | Uint8Array<ArrayBuffer>} frame */
  const send = (frame) => (socket.readyState === WebSocket.CONNECTING ? early.push(frame) : socket.send(frame))

  /** @type {Map<number, { resolve: (value: unknown) => void, reject: (error: Error) => void, chats: [string, unknown][] }>} */
  const waiting = new Map()
  /** @type {Map<string, Set<(value: unknown) => unknown>>} */
  const listeners = new Map()
  let calls = 0

  /** The socket takes long over a large text, such as a chat of years; as bytes it leaves several times sooner. */
  function frameOf(/** @type {string} */ text) {
    if (text.length < 100_000) return text
    const room = new Uint8Array(text.length * 3)
    return room.subarray(0, new TextEncoder().encodeInto(text, room).written)
  }

  /** @param {string} member @param {unknown[]} args */
  const call = (member, args) =>
    new Promise((resolve, reject) => {
      const id = ++calls
      waiting.set(id, { resolve, reject, chats: [] })
      const bytes = args.find((arg) => arg instanceof Uint8Array || arg instanceof ArrayBuffer)
      const text = JSON.stringify({
        id,
        member,
        args: args.filter((arg) => arg !== bytes),
        bytesFollow: Boolean(bytes),
      })
      send(frameOf(text))
      if (bytes) send(new Uint8Array(/** @type {ArrayBuffer} */ (bytes)))
    })

  const nextTask = () =>
    new Promise((resolve) => {
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = () => resolve(port1.close())
      port2.postMessage(null)
    })

  /**
   * The keys of a year are megabytes and are saved with every text: their frame is written entry by entry, and the page
   * has its turn in between. The program waits for one save before it loads or saves again.
   * @param {string} account @param {Record<string, unknown>} snapshot
   */
  async function omemoSave(account, snapshot) {
    const id = ++calls
    const encoder = new TextEncoder()
    const parts = [encoder.encode(`{"id":${id},"member":"omemoSave","args":[${JSON.stringify(account)},{`)]
    let since = performance.now()
    for (const [name, value] of Object.entries(snapshot)) {
      if (value === undefined) continue
      parts.push(encoder.encode(`${parts.length > 1 ? ',' : ''}${JSON.stringify(name)}:${JSON.stringify(value)}`))
      if (performance.now() - since < 8) continue
      await nextTask()
      since = performance.now()
    }
    parts.push(encoder.encode('}]}'))
    const frame = new Uint8Array(parts.reduce((size, part) => size + part.length, 0))
    let written = 0
    for (const part of parts) {
      frame.set(part, written)
      written += part.length
    }
    if (frame.length > 100_000) await nextTask()
    return new Promise((resolve, reject) => {
      waiting.set(id, { resolve, reject, chats: [] })
      send(frame)
    })
  }

  /** @param {string} event */
  const on = (event) => (/** @type {(value: unknown) => unknown} */ listener) => {
    const all = listeners.get(event) ?? new Set()
    listeners.set(event, all.add(listener))
    return () => void all.delete(listener)
  }

  socket.onmessage = async ({ data }) => {
    const { id, result, error, event, value, chat } = JSON.parse(data)
    const caller = waiting.get(id)
    // The stored chats come one by one, before the answer that they belong to.
    if (chat) return void caller?.chats.push([chat.key, chat.messages])
    if (result?.ok && caller?.chats.length) result.chats = Object.fromEntries(caller.chats)
    if (event) {
      const done = [...(listeners.get(event) ?? [])].map((listener) => listener(value))
      if (event === 'appFlush') await Promise.allSettled(done).then(() => call('flushed', []))
    } else if (error) caller?.reject(new Error(error))
    else caller?.resolve(result)
    waiting.delete(id)
  }

  /** There is no tray: a sheet over the page stands for it, and a press on it brings the window back. */
  function toTray(/** @type {string} */ member) {
    const sheet = document.createElement('button')
    sheet.textContent = 'Окно в трее. Нажмите, чтобы вернуть его.'
    sheet.style.cssText = 'position: fixed; inset: 0; z-index: 9999; background: var(--black); text-align: center'
    sheet.onclick = () => call('windowFocus', [])
    document.body.append(sheet)
    sheet.focus()
    document.hasFocus = () => false
    const stop = on('windowMode')((mode) => {
      if (mode !== 'shown') return
      stop()
      sheet.remove()
      Reflect.deleteProperty(document, 'hasFocus')
      dispatchEvent(new Event('focus'))
    })
    return call(member, [])
  }

  // A browser lets a page size only a window of its own, such as the one of "npm start".
  let usualPlace = { x: 0, y: 0, width: 1280, height: 800 }
  on('windowMaximized')((maximized) => {
    if (maximized) usualPlace = { x: screenX, y: screenY, width: outerWidth, height: outerHeight }
    const { x, y, width, height } = maximized
      ? { x: 0, y: 0, width: screen.availWidth, height: screen.availHeight }
      : usualPlace
    resizeTo(width, height)
    moveTo(x, y)
  })

  /** Tells the page of an event that begins here. @param {string} event @param {unknown} value */
  const tell = (event, value) => listeners.get(event)?.forEach((listener) => listener(value))

  let copied = ''
  const forwarded = members.split(' ').map((name) => [name, (/** @type {unknown[]} */ ...args) => call(name, args)])
  window.tremzorchat = Object.assign(Object.fromEntries(forwarded), {
    platform: 'win32',
    version: 'devshell',
    omemoSave,
    windowMinimize: () => toTray('windowMinimize'),
    windowClose: () => toTray('windowClose'),
    // A test may have set an answer; otherwise the page knows best.
    windowIsFocused: async () => (await call('windowIsFocused', [])) ?? document.hasFocus(),
    // In a frame of its own: JSON.stringify ends the page over a text of the largest attachment's size.
    saveFile: (/** @type {{ dataBase64: string }} */ { dataBase64, ...file }) =>
      call('saveFile', [file, new TextEncoder().encode(dataBase64)]),
    // Its own text: all people of a journey share the browser's clipboard.
    clipboardReadText: () => Promise.resolve(copied),
    clipboardWriteText: async (/** @type {string} */ text) => {
      copied = text
      await call('clipboardWriteText', [text])
      return navigator.clipboard.writeText(text).then(
        () => true,
        () => false,
      )
    },
    onWindowMode: on('windowMode'),
    onWindowMaximized: on('windowMaximized'),
    onNotifyClick: on('notifyClick'),
    onOsResume: on('osResume'),
    onUpdateState: on('updateState'),
    onAppFlush: on('appFlush'),
    onTreVoicePause: on('treVoicePause'),
    onTreDesktopOpen: on('treDesktopOpen'),
    onTreDesktopEnabled: on('treDesktopEnabled'),
    bay: { journal: () => call('bayJournal', []) },
    ...Reflect.get(window, 'madeUpScreens')({ call, on, tell }),
  })
})()
