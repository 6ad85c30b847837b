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
      await new Promise((resolve) => setTimeout(resolve, 500)) // what was said before still arrives
      const muted = await window.loudest(boris.remoteStream)
      const [first] = anna.pc.getSenders()
      const { priority } = first!.getParameters().encodings[0]!
      const tracks = anna.localStream!.getTracks()
      const kinds = anna.remoteStream.getTracks().map(({ kind }) => kind)
      anna.close()
      const left = tracks.filter(({ readyState }) => readyState === 'live').length
      return { heard: heard > 0.1, muted, kinds, streams: new Set(streams).size, priority, left }
    }, accepted)
    const kinds = accepted === 'both contents' ? ['audio', 'video'] : ['audio']
    expect(result).toEqual({ heard: true, muted: 0, kinds, streams: 1, priority: 'high', left: 0 })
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
