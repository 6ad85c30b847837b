import { assistantAccount } from '@/assistant/account'
import { cabinVoiceTransport } from '@/assistant/help/cabinTransport'
import {
  type CabinState,
  type ScreenState,
  type TroubleAnswer,
  troubleshootAnswer,
} from '@/assistant/help/troubleAnswers'
import type { TroubleTopic } from '@/assistant/help/troubleTopics'
import { cabinSession } from '@/cabins/ports'
import { displayAudioRestrictable, displayCaptureSupported } from '@/calls/capture/captureSupport'
import { answerWithin } from '@/core/answerWithin'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { detectPlatform } from '@/core/platform/detect'
import { androidDisplaySources } from '@/core/ports'
import { useSession } from '@/core/session/sessionStore'
import { microphonePermissionState, type PermissionWord } from '@/settings/readiness/permissionReport'
import { isCallBusy } from '@/settings/status/installCountdown'

const PROBE_TIMEOUT_MS = 2500

/** Null when the device fails or stays silent. */
const probe = <T>(ask: () => T | Promise<T>): Promise<T | null> => answerWithin<T | null>(PROBE_TIMEOUT_MS, ask, null)

const unasked: PermissionWord = 'unknown'

async function readScreenState(): Promise<ScreenState> {
  const platform = detectPlatform()
  const supported = displayCaptureSupported()
  const onPhone = platform === 'android'
  const bridge = platformBridge()
  const [capture, audio, microphone] = await Promise.all([
    onPhone && supported ? probe(async () => (await androidDisplaySources()).length > 0) : supported,
    onPhone
      ? displayAudioRestrictable()
      : platform === 'desktop' && supported && bridge?.displayAudioSupported
        ? probe(async () => Boolean(await bridge.displayAudioSupported?.()))
        : null,
    onPhone && supported ? microphonePermissionState() : unasked,
  ])
  return { kind: 'screen', platform, capture, audio, microphone }
}

async function readCabinState(topic: TroubleTopic): Promise<CabinState> {
  const [{ cabinDiagnostics }, microphone] = await Promise.all([
    import('@/cabins/journal/cabinDiagnostics'),
    topic === 'cabin-microphone' ? microphonePermissionState() : unasked,
  ])
  const { room, voice, micOn, ptt, deafened } = cabinSession.snapshot()
  const signedIn = assistantAccount() !== null
  const journal = signedIn && room && voice === 'on' ? cabinDiagnostics.snapshotForActiveRoom(room) : null
  return {
    kind: 'cabin',
    signedIn,
    online: useSession.getState().conn === 'online',
    voice,
    inCall: isCallBusy(),
    micOn,
    ptt,
    deafened,
    microphone,
    ...cabinVoiceTransport(journal, Date.now()),
  }
}

/** Rejects only when the cabins' journal doesn't load. */
export async function diagnoseTrouble(topic: TroubleTopic): Promise<TroubleAnswer> {
  return troubleshootAnswer(topic, topic === 'screen-audio' ? await readScreenState() : await readCabinState(topic))
}
