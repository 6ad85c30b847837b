import { expect, test } from './support/programModules'

for (const accepted of ['both contents', 'the voice alone'])
  test(`a call's descriptions connect after their way through Jingle: ${accepted}`, async ({ modulePage: page }) => {
    const result = await page.evaluate(async (kept) => {
      const { sdpToJingleContents } = await import('/src/calls/sdp/sdpToJingle.ts')
      const { jingleToSdp, jingleAnswerToSdp } = await import('/src/calls/sdp/jingleToSdp.ts')
      const { xml } = await import('/src/xmpp/client/createXmppClient.ts')
      const stream = await navigator.mediaDevices.getUserMedia({ audio: true, video: true })
      const [caller, called] = [new RTCPeerConnection(), new RTCPeerConnection()]
      const gathered = (connection: RTCPeerConnection) =>
        new Promise<string>((resolve) => {
          const look = () => connection.iceGatheringState === 'complete' && resolve(connection.localDescription!.sdp)
          connection.addEventListener('icegatheringstatechange', look)
          look()
        })

      for (const connection of [caller, called])
        for (const track of [...stream.getAudioTracks(), ...stream.getVideoTracks()]) connection.addTrack(track, stream)
      caller.createDataChannel('beside')
      await caller.setLocalDescription()
      const offerSdp = await gathered(caller)
      const offer = sdpToJingleContents(offerSdp, 'initiator')
      const initiate = xml('jingle', {}, offer.group!, ...offer.contents)
      await called.setRemoteDescription({ type: 'offer', sdp: jingleToSdp(initiate, 'offer') })
      await called.setLocalDescription()
      const answer = sdpToJingleContents(await gathered(called), 'responder')
      const contents = kept === 'both contents' ? answer.contents : answer.contents.slice(0, 1)
      const accept = xml('jingle', {}, answer.group!, ...contents)
      const kinds: string[] = []
      caller.addEventListener('track', ({ track }) => kinds.push(track.kind))
      await caller.setRemoteDescription({ type: 'answer', sdp: jingleAnswerToSdp(accept, offerSdp) })
      await new Promise<void>((resolve) => {
        const look = () => caller.connectionState === 'connected' && resolve()
        caller.addEventListener('connectionstatechange', look)
        look()
      })
      return kinds
    }, accepted)
    expect(result).toEqual(accepted === 'both contents' ? ['audio', 'video'] : ['audio'])
  })
