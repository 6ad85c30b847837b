import { giveEars } from './support/hearing'
import { expect, test } from './support/programModules'

for (const accepted of ['both contents', 'the voice alone'])
  test(`two sides hear each other, with Jingle between them: ${accepted}`, async ({ modulePage: page }) => {
    await giveEars(page)
    const result = await page.evaluate(async (wanted) => {
      const { PeerMediaSession } = await import('/src/calls/peer/peerMediaSession.ts')
      const { sdpToJingleContents } = await import('/src/calls/sdp/sdpToJingle.ts')
      const { jingleToSdp, jingleAnswerToSdp } = await import('/src/calls/sdp/jingleToSdp.ts')
      const { xml } = await import('/src/xmpp/client/createXmppClient.ts')

      const streams: MediaStream[] = []
      const anna = new PeerMediaSession([], {
        onRemoteStream: (stream) => streams.push(stream),
        onIceCandidate: (candidate) => void boris.addIceCandidate(candidate),
      })
      const boris = new PeerMediaSession([], { onIceCandidate: (candidate) => void anna.addIceCandidate(candidate) })
      await anna.getLocalMedia(true)
      const offer = await anna.createOffer(true)
      const { contents, group } = sdpToJingleContents(offer.sdp, 'initiator')
      const initiate = xml('jingle', {}, group, ...contents)

      await boris.getLocalMedia(true)
      await boris.setRemoteDescription({ type: 'offer', sdp: jingleToSdp(initiate, 'offer') })
      const answer = sdpToJingleContents((await boris.createAnswer()).sdp, 'responder')
      const accept = xml('jingle', {}, ...(wanted === 'both contents' ? answer.contents : answer.contents.slice(0, 1)))
      await anna.setRemoteDescription({ type: 'answer', sdp: jingleAnswerToSdp(accept, offer.sdp) })

      const heard = await window.loudest(anna.remoteStream)
      anna.setMicEnabled(false)
      while ((await window.loudest(boris.remoteStream)) > 0.01); // what was said before still arrives
      const [first] = anna.pc.getSenders()
      const { priority } = first!.getParameters().encodings[0]!
      const tracks = anna.localStream!.getTracks()
      const kinds = anna.remoteStream.getTracks().map(({ kind }) => kind)
      anna.close()
      const left = tracks.filter(({ readyState }) => readyState === 'live').length
      return { heard: heard > 0.1, kinds, streams: new Set(streams).size, priority, left }
    }, accepted)
    const kinds = accepted === 'both contents' ? ['audio', 'video'] : ['audio']
    expect(result).toEqual({ heard: true, kinds, streams: 1, priority: 'high', left: 0 })
  })

test('a call needs no camera, but says in Russian what keeps the microphone shut', async ({ modulePage: page }) => {
  const result = await page.evaluate(async () => {
    const { PeerMediaSession } = await import('/src/calls/peer/peerMediaSession.ts')
    const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices)
    const refuse = (name: string, holds: (asked: MediaStreamConstraints) => boolean) => {
      navigator.mediaDevices.getUserMedia = (asked = {}) =>
        holds(asked) ? Promise.reject(new DOMException('English text', name)) : open(asked)
    }
    const attempt = async () => {
      const session = new PeerMediaSession([])
      try {
        await session.getLocalMedia(true)
        const { sdp } = await session.createOffer(true, 0)
        return sdp.match(/^m=\w+|^a=(sendrecv|recvonly)/gm)!.join(' ')
      } catch (error) {
        return (error as Error).message
      } finally {
        session.close()
      }
    }
    refuse('NotReadableError', ({ video }) => Boolean(video))
    const results = [await attempt()]
    for (const name of ['NotAllowedError', 'NotFoundError', 'AbortError']) {
      refuse(name, () => true)
      results.push(await attempt())
    }
    return results
  })
  expect(result).toEqual([
    'm=audio a=sendrecv m=video a=recvonly',
    'Нет доступа к микрофону',
    'Микрофон не найден',
    'Микрофон не открылся',
  ])
})

test('a cabin sends one microphone to many, and keeps it when one of them leaves', async ({ modulePage: page }) => {
  await giveEars(page)
  const result = await page.evaluate(async () => {
    const { PeerMediaSession } = await import('/src/calls/peer/peerMediaSession.ts')
    const microphone = await navigator.mediaDevices.getUserMedia({ audio: true })
    const cameras = await navigator.mediaDevices.getUserMedia({ video: true })
    const [camera] = cameras.getVideoTracks()
    const link = async () => {
      const ours = new PeerMediaSession([], { onIceCandidate: (candidate) => void theirs.addIceCandidate(candidate) })
      const theirs = new PeerMediaSession([], { onIceCandidate: (candidate) => void ours.addIceCandidate(candidate) })
      ours.adoptLocalStream(microphone)
      theirs.adoptLocalStream(new MediaStream())
      ours.addCabinVideo(camera!, true)
      await theirs.setRemoteDescription(await ours.createOfferFromTransceivers())
      const bound = await theirs.bindOfferedVideo(camera!.clone(), 'sendrecv')
      await ours.setRemoteDescription(await theirs.createAnswer())
      return { ours, theirs, bound }
    }
    const links = await Promise.all([link(), link(), link()])
    const [first, ...others] = links
    first!.ours.close()
    const muted = await others[0]!.ours.replaceAdoptedAudio(null)
    const off = await others[0]!.ours.replaceOutboundVideo(null)
    const [silent, talking] = others.map(({ theirs }) => theirs.remoteStream)
    while ((await window.loudest(silent!)) > 0.05); // what was said before still arrives
    return {
      bound: links.map(({ bound }) => bound),
      live: microphone.getTracks().every(({ readyState }) => readyState === 'live'),
      steps: [muted, off],
      heard: (await window.loudest(talking!)) > 0.05,
      back: others.map(({ ours }) => ours.remoteStream.getTracks().map(({ kind }) => kind)),
    }
  })
  expect(result).toEqual({
    bound: [true, true, true],
    live: true,
    steps: [true, true],
    heard: true,
    back: [['video'], ['video']],
  })
})

test('the connection test says what the network allows', async ({ modulePage: page }) => {
  const results = await page.evaluate(async () => {
    const { runIceDiagnostics } = await import('/src/calls/ice/gatheringTest.ts')
    const silent = { urls: 'turn:127.0.0.1:9', username: 'u', credential: 'c' }
    return [await runIceDiagnostics([]), await runIceDiagnostics([silent], 1000)]
  })
  for (const { host } of results) expect(host).toBeGreaterThan(0)
  expect(results.map(({ verdict }) => verdict)).toEqual([
    expect.stringMatching(/^TURN-сервера нет/),
    expect.stringMatching(/^Наружу не видно ничего, кроме своей сети/),
  ])
})
