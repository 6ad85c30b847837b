/*
 * Times how long it takes from accepting a call until the caller's tone arrives, and then the same
 * for two plain pages with nothing but WebRTC between them. Both kinds of page get installEar
 * before they load, so both measurements end in the same window.untilHeard. The two signed-in
 * phones stay open for all runs and must have no call left before the next one starts, while the
 * bare pages are opened and closed anew in each run. The two lists of milliseconds meet in one
 * ratio row.
 */
import { type BrowserContext, expect, type Page } from '@playwright/test'
import { callState, servePhonePage } from '../e2e/support/callJourney'
import { signInWithKeys } from '../e2e/support/signIn'
import { WAV_RATE, wavFile } from '../e2e/support/wavFile'
import { meet } from './meeting'
import { ratioRow, type Row, RUNS } from './row'

declare global {
  interface Window {
    /** Resolves as soon as the stream can be heard. */
    untilHeard(stream: MediaStream): Promise<void>
  }
}

/** A steady tone for the microphone: the browser's own one beeps once a second, and the rest is silence. */
const steadyTone = (): Buffer =>
  wavFile(Float32Array.from({ length: WAV_RATE }, (_, n) => 0.61 * Math.sin((2 * Math.PI * 480 * n) / WAV_RATE)))

/**
 * Playwright carries this function into the page as text, so it can use nothing from this module.
 * The AudioContext is made once per page and shared by all later calls of untilHeard there.
 */
function installEar(): void {
  const context = new AudioContext()
  window.untilHeard = async (stream) => {
    const player = new Audio() // a remote track flows only while something plays it
    player.srcObject = stream
    player.muted = true
    void player.play()
    // One wave of the 480 Hz tone lasts about 2.1 ms. At 48 kHz, 256 samples span about 5.3 ms, so
    // a window full of sound holds two whole waves, and its peak near 0.61 stands well above the
    // limit of 0.05.
    const analyser = new AnalyserNode(context, { fftSize: 256 })
    const source = context.createMediaStreamSource(stream)
    source.connect(analyser)
    const samples = new Float32Array(analyser.fftSize)
    do {
      await new Promise((resolve) => setTimeout(resolve, 2))
      analyser.getFloatTimeDomainData(samples)
    } while (Math.max(...samples) < 0.05)
    source.disconnect()
    player.srcObject = null
  }
}

/** From "Ответить" until the caller is heard. */
async function answerCall(there: Page, here: Page, jid: string): Promise<number> {
  await there.evaluate((peer) => window.calls.startOutgoing(peer, ['audio']), jid)
  await expect.poll(() => callState(here)).toBe('ringing')
  await here.waitForTimeout(1000) // nobody answers sooner
  const ms = await here.evaluate(async () => {
    const startedAt = performance.now()
    // Listens before accepting, so that a stream which arrives while acceptIncoming is still under
    // way isn't missed.
    const heard = new Promise<void>((resolve) => {
      const leave = window.calls.on((event) => {
        if (event.type !== 'remote-stream') return
        leave()
        resolve(window.untilHeard(event.stream))
      })
    })
    // Waiting for both lets a failed accept reject at once, instead of leaving only a wait for
    // sound that won't come.
    await Promise.all([window.calls.acceptIncoming(), heard])
    return performance.now() - startedAt
  })
  await here.evaluate(() => window.calls.hangup())
  for (const page of [there, here]) await expect.poll(() => callState(page)).toBe('none')
  return ms
}

/** The same steps with nothing around them: a microphone opens, an offer comes, the answer goes, a tone is heard. */
async function connectBare(context: BrowserContext, address: string): Promise<number> {
  await context.route(`${address}bare`, (route) => route.fulfill({ contentType: 'text/html', body: '' }))
  const pages = await Promise.all([context.newPage(), context.newPage()])
  for (const page of pages) await page.goto(`${address}bare`)
  const [there, here] = pages
  // Runs inside both pages, so it may use only its argument and what the page itself has. Both
  // pages share origin and context, which BroadcastChannel needs to connect them.
  const side = async (answering: boolean): Promise<number> => {
    const startedAt = performance.now()
    const microphone = await navigator.mediaDevices.getUserMedia({ audio: true })
    const connection = new RTCPeerConnection()
    const line = new BroadcastChannel('line')
    // Without an argument, setLocalDescription makes an offer or an answer, whichever the
    // connection's state calls for, so both sides can share this.
    const send = async () => {
      await connection.setLocalDescription()
      line.postMessage({ description: connection.localDescription!.toJSON() as unknown })
    }
    connection.onicecandidate = ({ candidate }) => candidate && line.postMessage({ candidate: candidate.toJSON() })
    connection.addTrack(microphone.getAudioTracks()[0]!, microphone)
    line.onmessage = async ({
      data,
    }: MessageEvent<{ description?: RTCSessionDescriptionInit; candidate?: RTCIceCandidateInit }>) => {
      if (data.candidate) return connection.addIceCandidate(data.candidate)
      // An empty message is the answering side's request to begin, and the other side replies with
      // its offer. When the answer comes back, the offering side only stores it and sends nothing
      // more.
      if (!data.description) return send()
      await connection.setRemoteDescription(data.description)
      if (answering) await send()
    }
    if (!answering) return 0
    const heard = new Promise<void>((resolve) => {
      connection.ontrack = ({ track }) => resolve(window.untilHeard(new MediaStream([track])))
    })
    line.postMessage({})
    await heard
    return performance.now() - startedAt
  }
  // This side must be listening first, because a BroadcastChannel keeps nothing for those who join
  // later. It returns 0 at once, but its handlers live on in the page.
  await there.evaluate(side, false)
  const ms = await here.evaluate(side, true)
  // A page left open would still hear the next run's request on the same channel and send an offer
  // of its own.
  for (const page of pages) await page.close()
  return ms
}

/** How soon a call is one. */
export const firstSound = (): Promise<Row[]> =>
  meet({ servePage: servePhonePage, microphone: steadyTone() }, async ({ people, address, newContext }) => {
    const withEar = async () => {
      const context = await newContext()
      await context.addInitScript(installEar)
      return context
    }
    const phones = await Promise.all(
      people.map(async (person) => {
        const page = await (await withEar()).newPage()
        await page.goto(address)
        await signInWithKeys(page, person)
        return page
      }),
    )
    const bareContext = await withEar()
    const calls: number[] = []
    const bare: number[] = []
    for (let run = 0; run < RUNS; run++) {
      calls.push(await answerCall(phones[0]!, phones[1]!, people[1]!.jid))
      bare.push(await connectBare(bareContext, address))
    }
    const what = 'answers a call: from the press until the caller is heard'
    const beside = 'two bare pages: microphone, offer, answer, sound'
    return [ratioRow({ what, beside, unit: 'ms', most: 4 }, calls, bare)]
  })
