/*
 * Measures how quickly a remote desktop shows its first picture, follows the pointer and takes a
 * file, each beside plain WebRTC doing the same in the same browser. The first pictures come
 * first, program and bare connection in turn; then a second data channel on the program's own
 * connection serves the pointer and file figures. The measuring code runs inside the pages and
 * keeps its state on window, so the clock, the bare channel and the arrival handlers must be in
 * place before a figure is taken. Spans begin on one page's clock and end on the other's.
 */
import { chromium, type Page } from '@playwright/test'
import { launchOptions } from '../e2e/support/browser'
import { deskOf, openDeskPages, showView } from '../e2e/support/deskPages'
import { openModulePage, startModuleServer } from '../e2e/support/programModules'
import { limitRow, median, ratioRow, type Row, RUNS } from './row'

declare global {
  interface Window {
    /** When what arrived, by its number. */
    arrivals: Map<number, number>
    /** Beside the program's own channel, over the same connection. */
    bare: RTCDataChannel
    /**
     * Counts binary messages only. The handler from noteArrivals adds to it, and sendBare sets it
     * back to zero before its run.
     */
    bareBytes: number
    clock(): number
    /** Ends the connection of the last run. */
    hangUp?(): void
  }
}

/**
 * Also the scale by which a move's number is put into its x and read out again, so both pages must
 * use the same value.
 */
const MOVES = 200
const FILE_BYTES = 100_000_000
/** Each takes ten seconds. */
const FILE_RUNS = 3

/** Both pages count from the same moment. */
const clock = `window.clock = () => performance.timeOrigin + performance.now()`

/**
 * A negotiated channel isn't announced to the other side: both pages have to create it, with the
 * same id.
 */
async function openBareChannel(page: Page): Promise<void> {
  await page.evaluate(async () => {
    window.bare = window.desk.currentDeskLink()!.connection!.createDataChannel('bare', { negotiated: true, id: 100 })
    window.bare.binaryType = 'arraybuffer'
    if (window.bare.readyState !== 'open') await new Promise((resolve) => (window.bare.onopen = resolve))
  })
}

/** Notes what reaches the made-up desktop, and the numbers that come over the bare channel. */
const noteArrivals = (host: Page) =>
  host.evaluate((moves) => {
    window.arrivals = new Map()
    // Takes the place of the bridge's own linkInput, so from here on the moves end in this map and
    // no longer reach the made-up desktop.
    window.tremzorchat!.linkInput = (input) => {
      // The number is read back from the position. Move 50 of 200 is sent at 50.5 / 200 of the
      // width, arrives as x = 323.2 of 1280, and 323.2 / 1280 * 200 = 50.5 gives 50. The half
      // keeps a small rounding of x from turning it into its neighbour.
      if (input.op === 'move') window.arrivals.set(Math.floor((input.x / 1280) * moves), window.clock())
    }
    window.bare.onmessage = ({ data }: MessageEvent<string | ArrayBuffer>) => {
      if (typeof data === 'string') window.arrivals.set(Number(data), window.clock())
      else window.bareBytes += data.byteLength
    }
  }, MOVES)

/** The median way of a pointer event to the other computer, or of a bare message. */
async function wayOf(what: 'pointer' | 'message', viewer: Page, host: Page): Promise<number> {
  // Starts with an empty map each time. The numbers repeat from 0, so an arrival left from the
  // last call would pass for one of this call.
  await noteArrivals(host)
  const sent = await viewer.evaluate(
    async ({ moves, isPointer }) => {
      const stage = document.querySelector('.link-stage')!
      const video = document.querySelector('video')!
      const { left, top, width, height } = stage.getBoundingClientRect()
      // The video may not fill the stage. The moves are spread over the picture itself, since the
      // empty bars beside it belong to no point of the other screen.
      const fit = window.desk.fitVideoRect({
        width,
        height,
        videoWidth: video.videoWidth,
        videoHeight: video.videoHeight,
      })!
      const times: number[] = []
      for (let move = 0; move < moves; move++) {
        await new Promise((resolve) => setTimeout(resolve, 10 + Math.random() * 10)) // at any moment of a frame
        const clientX = left + fit.x + ((move + 0.5) / moves) * fit.w
        // Taken before the event is dispatched, so the viewer's own handling counts as part of the
        // way.
        times.push(window.clock())
        if (isPointer) stage.dispatchEvent(new PointerEvent('pointermove', { clientX, clientY: top + height / 2 }))
        else window.bare.send(String(move))
      }
      return times
    },
    { moves: MOVES, isPointer: what === 'pointer' },
  )
  // Lets the last moves arrive. Whatever is still missing after that is left out of the median.
  await host.waitForTimeout(500)
  const arrived = new Map(await host.evaluate(() => [...window.arrivals]))
  // A move that a later one overtook within the same frame never leaves.
  const ways = sent.flatMap((at, move) => (arrived.has(move) ? arrived.get(move)! - at : []))
  if (ways.length < MOVES / 2) throw new Error(`Only ${ways.length} of ${MOVES} arrived`)
  return median(ways)
}

/** Until the other side has saved it, in ms. */
async function sendFile(viewer: Page, host: Page): Promise<number> {
  // Returns as soon as the sending has begun, so that the host can watch for the end. The host
  // counts its saved files only after that, which relies on the file taking longer than this step.
  const from = await viewer.evaluate((size) => {
    const at = window.clock()
    void window.desk.sendLinkFile(new File([new Uint8Array(size)], 'film.bin'))
    return at
  }, FILE_BYTES)
  const until = await host.evaluate(async () => {
    const before = window.saved.length
    while (window.saved.length === before) await new Promise((resolve) => setTimeout(resolve, 10))
    // Emptied after each file, so that 100 MB a run don't pile up in the page.
    window.saved = []
    return window.clock()
  })
  return until - from
}

/**
 * Needs the handler that noteArrivals sets on the host, so wayOf must have run before.
 */
async function sendBare(viewer: Page, host: Page): Promise<number> {
  await host.evaluate(() => void (window.bareBytes = 0))
  const from = await viewer.evaluate((size) => {
    const { bare } = window
    bare.bufferedAmountLowThreshold = 256_000
    const at = window.clock()
    const send = async () => {
      const piece = new Uint8Array(9000)
      // Ends with a whole piece: 11,112 pieces of 9,000 make 100,008,000 bytes. After 11,111 the
      // host has 99,999,000 and still waits, so it needs the last one too.
      for (let sent = 0; sent < size; sent += piece.length) {
        bare.send(piece)
        // Pauses above 512,000 waiting bytes and goes on once they have sunk to 256,000, so the
        // queue neither grows without end nor runs dry.
        if (bare.bufferedAmount > 512_000) await new Promise((resolve) => (bare.onbufferedamountlow = resolve))
      }
    }
    void send()
    return at
  }, FILE_BYTES)
  const until = await host.evaluate(async (size) => {
    while (window.bareBytes < size) await new Promise((resolve) => setTimeout(resolve, 10))
    return window.clock()
  }, FILE_BYTES)
  return until - from
}

/**
 * Needs a video element in the page already. Callers start it without awaiting it, before the
 * connection is made, so that the first frame can't slip by.
 */
const firstFrame = (viewer: Page) =>
  viewer.evaluate(async () => {
    const video = document.querySelector('video')!
    await new Promise((resolve) => video.requestVideoFrameCallback(resolve))
    return window.clock()
  })

/** From the moment when the owner has allowed it. */
async function firstPicture({ host, viewer, start }: Awaited<ReturnType<typeof openDeskPages>>): Promise<number> {
  // Ends the transport of the last run, so that start has to build a new one.
  await host.evaluate(() => window.desk.stopDeskTransport())
  await viewer.bringToFront() // behind another page, pictures are drawn once a second
  const seen = firstFrame(viewer)
  const from = await host.evaluate(() => window.clock())
  await start({ auto: true })
  return (await seen) - from
}

/** The same with nothing around it: a canvas, an offer, an answer. */
async function firstBarePicture(host: Page, viewer: Page): Promise<number> {
  // Evaluated inside both pages, so it can use only its argument and what the page itself has. The
  // host shows and offers, the viewer answers.
  const side = async (shows: boolean): Promise<void> => {
    window.hangUp?.()
    const connection = new RTCPeerConnection()
    // Carries descriptions and candidates between the two pages, which works because they share
    // one origin and one browser context.
    const line = new BroadcastChannel('line')
    let film: ReturnType<typeof setInterval> | undefined
    window.hangUp = () => {
      clearInterval(film)
      line.close()
      connection.close()
    }
    const describe = async () => {
      // Without an argument this makes whichever description is due: an offer on the host, an
      // answer on the viewer once it has the offer.
      await connection.setLocalDescription()
      line.postMessage({ description: connection.localDescription!.toJSON() as unknown })
    }
    connection.onicecandidate = ({ candidate }) => candidate && line.postMessage({ candidate: candidate.toJSON() })
    connection.ontrack = ({ streams }) => void (document.querySelector('video')!.srcObject = streams[0]!)
    line.onmessage = async ({
      data,
    }: MessageEvent<{ description?: RTCSessionDescriptionInit; candidate?: RTCIceCandidateInit }>) => {
      // The connection queues these calls, so a candidate that comes while the description is
      // still being set waits for it.
      if (data.candidate) return connection.addIceCandidate(data.candidate)
      await connection.setRemoteDescription(data.description!)
      if (!shows) await describe()
    }
    if (!shows) {
      document.body.replaceChildren(Object.assign(document.createElement('video'), { muted: true, autoplay: true }))
      return
    }
    const canvas = Object.assign(document.createElement('canvas'), { width: 1280, height: 720 })
    const pen = canvas.getContext('2d')!
    // A captured canvas yields a new frame only when something is drawn on it, hence a stripe
    // about thirty times a second.
    film = setInterval(() => pen.fillRect(Math.random() * 1280, 0, 9, 720), 33)
    const stream = canvas.captureStream(30)
    connection.addTrack(stream.getVideoTracks()[0]!, stream)
    await describe()
  }
  // The viewer has to listen first: a BroadcastChannel keeps nothing for those who join later, and
  // the offer would be lost.
  await viewer.evaluate(side, false)
  await viewer.bringToFront()
  const seen = firstFrame(viewer)
  const from = await host.evaluate(() => window.clock())
  await host.evaluate(side, true)
  return (await seen) - from
}

/** How close the other computer feels. */
export async function remoteDesktop(): Promise<Row[]> {
  const modules = await startModuleServer()
  const browser = await chromium.launch(launchOptions())
  try {
    const context = await browser.newContext({ viewport: { width: 1280, height: 800 }, reducedMotion: 'reduce' })
    // Must come before any page is opened, since it reaches only documents loaded afterwards.
    await context.addInitScript({ content: clock })
    const pages = await openDeskPages(context, modules.address)
    const { host, viewer } = pages
    await showView(viewer, true)
    await pages.start() // loads everything once

    const bare = [
      await openModulePage(context, modules.address),
      await openModulePage(context, modules.address),
    ] as const
    await firstBarePicture(...bare) // as ours, no page begins cold
    const pictures: number[] = []
    const barePictures: number[] = []
    // Both kinds take turns, so a slow spell of the computer falls on both.
    for (let run = 0; run < RUNS; run++) {
      pictures.push(await firstPicture(pages))
      barePictures.push(await firstBarePicture(...bare))
    }
    // Their canvas and connection would otherwise keep running beside the figures that follow.
    for (const page of bare) await page.close()

    while (!(await deskOf(viewer)).peerArmed) await viewer.waitForTimeout(50)
    await Promise.all([host, viewer].map(openBareChannel))
    const bareWay = await wayOf('message', viewer, host)
    const way = await wayOf('pointer', viewer, host)
    const busyWays: number[] = []
    const files: number[] = []
    const bareFiles: number[] = []
    for (let run = 0; run < FILE_RUNS; run++) {
      // Not awaited yet: the moves have to fall into the sending. 200 of them at 10 to 20 ms take
      // about three seconds, well within a file's ten.
      const saved = sendFile(viewer, host)
      busyWays.push(await wayOf('pointer', viewer, host))
      files.push(await saved)
    }
    // Only now: their flood teaches the connection to keep far more on the way than any file of ours.
    for (let run = 0; run < FILE_RUNS; run++) bareFiles.push(await sendBare(viewer, host))
    const [file, bareFile] = [median(files), median(bareFiles)]
    // Times turned into a rate, so the bare one is on top: 4 s bare against 8 s is 0.5 of its
    // rate.
    const rate = bareFile / file
    return [
      ratioRow(
        {
          what: 'lets somebody see his computer: from the press to the first picture over there',
          beside: 'a bare connection with a canvas',
          unit: 'ms',
          most: 2,
        },
        pictures,
        barePictures,
      ),
      limitRow('moves the mouse on another computer: later than a bare message', Math.max(0, way - bareWay), 'ms', 20),
      limitRow('the same while 100 MB are sent there', Math.max(0, median(busyWays) - bareWay), 'ms', 20),
      {
        what: 'sends these 100 MB',
        beside: 'the same bytes over a bare channel',
        measured: `${rate.toFixed(2)} of its rate (${(file / 1000).toFixed(1)} / ${(bareFile / 1000).toFixed(1)} s)`,
        goal: 'at least 0.4',
        reached: rate >= 0.4,
      },
    ]
  } finally {
    await browser.close()
    await modules.stop()
  }
}
