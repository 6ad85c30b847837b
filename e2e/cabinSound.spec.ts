import { giveEars } from './support/hearing'
import { expect, test } from './support/programModules'

test('each voice of a cabin is as loud as the listener wants it', async ({ modulePage: page }) => {
  await giveEars(page)
  const heard = await page.evaluate(async () => {
    const { cabinVoiceMixer: mixer } = await import('/src/cabinmedia/mixer/voiceMixer.ts')
    const { useSession } = await import('/src/core/session/sessionStore.ts')
    const { useSettings } = await import('/src/core/settings/settingsStore.ts')
    const jid = 'music-1@groups.kavinta.test'
    const cabin = { jid, name: jid, mucJoined: true, mucOccupantJids: { boris: 'boris@kavinta.test' } }
    useSession.setState({ contacts: [cabin] })
    const context = new AudioContext()
    const output = context.createMediaStreamDestination()
    const tone = new OscillatorNode(context)
    tone.connect(new GainNode(context, { gain: 0.1 })).connect(output)
    tone.start()
    mixer.update([{ nick: 'boris', stream: output.stream }])

    const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
    const look = async () => {
      await wait(600)
      const { srcObject, volume, muted, paused } = mixer.peekAudioElement('boris')!
      const loudness = await window.loudest(srcObject as MediaStream, 300)
      const elements = document.querySelectorAll('.music-voice-sinks audio').length
      const speaks = mixer.speakingSet().has('boris')
      return { loudness, volume, muted, paused, elements, speaks, saved: useSettings.getState().cabinPeople }
    }
    const plain = await look()
    mixer.setUserPrefs('boris', { volume: 2 })
    mixer.setUserPrefs('boris', { volume: 2.5 })
    const loud = await look()
    mixer.setDeafened(true)
    const deaf = await look()
    mixer.setDeafened(false)
    mixer.setModerationGate(() => false)
    const refused = await look()
    mixer.setModerationGate(null)
    mixer.setUserPrefs('boris', { volume: 1 })
    mixer.setMasterVolume(0.9)
    const quiet = await look()
    mixer.reset()
    return { plain, loud, deaf, refused, quiet, left: mixer.peekPlaybackDiagnostics('boris').present }
  })
  const sounds = { muted: false, paused: false, speaks: true }
  expect(heard).toMatchObject({
    plain: { ...sounds, volume: 1, elements: 1, saved: {} },
    loud: { ...sounds, volume: 1, elements: 2, saved: { 'boris@kavinta.test': { volume: 2.5, muted: false } } },
    deaf: { muted: true, speaks: true, elements: 1 },
    refused: { muted: true, speaks: false },
    quiet: { ...sounds, volume: 0.9, elements: 1, saved: {} },
    left: false,
  })
  const gain = heard.loud.loudness / heard.plain.loudness
  expect(gain).toBeGreaterThan(2.4)
  expect(gain).toBeLessThan(3.2) // browsers make up for what a limiter takes
})

test('a watched screen gets twice as loud, and back', async ({ modulePage: page }) => {
  await giveEars(page)
  const [plain, loud, back] = await page.evaluate(async () => {
    const { setElementVolume } = await import('/src/cabinmedia/screen/elementGain.ts')
    const context = new AudioContext()
    const output = context.createMediaStreamDestination()
    const tone = new OscillatorNode(context)
    tone.connect(new GainNode(context, { gain: 0.2 })).connect(output)
    tone.start()
    const element = document.createElement('video')
    element.srcObject = output.stream
    await element.play()
    const levels: number[] = []
    for (const volume of [1, 2, 1]) {
      setElementVolume(element, volume)
      await new Promise((resolve) => setTimeout(resolve, 500))
      levels.push(await window.loudest(element.srcObject, 300))
    }
    return [...levels, element.srcObject === output.stream]
  })
  expect(Number(loud) / Number(plain)).toBeCloseTo(2, 0)
  expect(back).toBeCloseTo(Number(plain), 1)
})

test('a microphone passes its gate and gets louder, or is silent at the source', async ({ modulePage: page }) => {
  await giveEars(page)
  const heard = await page.evaluate(async () => {
    const { CabinMicrophone } = await import('/src/cabinmedia/microphone/cabinMicrophone.ts')
    const { cabinMicPreferences } = await import('/src/cabinmedia/microphone/cabinMicPreferences.ts')
    const context = new AudioContext()
    const input = context.createMediaStreamDestination()
    const tone = new OscillatorNode(context)
    const loudness = new GainNode(context, { gain: 0.15 })
    tone.connect(loudness).connect(input)
    tone.start()
    let settings: Parameters<typeof cabinMicPreferences>[0] = {}
    const [track] = input.stream.getAudioTracks()
    const microphone = new CabinMicrophone(
      track!,
      () => cabinMicPreferences(settings),
      () => true,
      () => {},
    )
    microphone.setEnabled(true)
    await microphone.start()
    const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
    while (!microphone.status.thresholdAvailable) await wait(50)
    const listen = async (change: typeof settings, gain = 0.15) => {
      settings = change
      loudness.gain.value = gain
      await microphone.refresh()
      await wait(500)
      return window.loudest(new MediaStream([microphone.output]), 300)
    }
    const levels = {
      plain: await listen({}),
      twice: await listen({ cabinMicGain: 2 }),
      none: await listen({ cabinMicGain: 0 }),
      noise: await listen({}, 0.0008),
      held: await listen({ cabinPtt: true }, 0.0008),
    }
    const { processing, gainApplied } = microphone.status
    microphone.close()
    return { ...levels, gainApplied, processing, after: microphone.output === track, live: track!.readyState }
  })
  expect(heard).toMatchObject({ none: 0, gainApplied: 1, after: true, live: 'live' })
  expect(heard.plain).toBeCloseTo(0.15, 2)
  expect(heard.twice).toBeCloseTo(0.3, 2)
  expect(heard.noise).toBeLessThan(0.0001)
  expect(heard.held).toBeGreaterThan(0.0007)
})

test('a microphone that was closed leaves nothing in memory', async ({ modulePage: page }) => {
  const context = await page.evaluateHandle(async () => {
    const { MicrophoneGraph } = await import('/src/cabinmedia/microphone/microphoneGraph.ts')
    const context = new AudioContext()
    const input = context.createMediaStreamDestination()
    const tone = new OscillatorNode(context)
    tone.connect(input)
    tone.start()
    const graph = new MicrophoneGraph(input.stream.getAudioTracks()[0]!, 1, () => {})
    const settings = { auto: true, threshold: -48, bypass: false, enabled: true }
    const gate = await graph.makeGate(
      () => settings,
      () => true,
    )
    graph.insertGate(gate!)
    gate!.port.postMessage(settings)
    await new Promise((resolve) => (gate!.port.onmessage = resolve)) // it runs
    graph.close()
    return new WeakRef(graph.context)
  })
  const isGone = async () => {
    await page.requestGC()
    return context.evaluate((left) => left.deref() === undefined)
  }
  await expect.poll(isGone).toBe(true)
})
