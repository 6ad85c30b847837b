import { leaveRoomVoice } from '@/calls/ports'
import type { Call } from '@/calls/lifecycle/call'
import { endLocally, isGoing, silenceTones, toast } from '@/calls/lifecycle/currentCall'
import { hangUp } from '@/calls/lifecycle/endCall'
import { startVoiceOwnership, type VoiceHandle, type VoiceLoss, VoiceOwnerTimeout } from '@/calls/voice/voiceOwnership'

const ELSEWHERE = 'Разговор продолжен в другом месте'
const UNCONFIRMED = 'Не удалось подтвердить голосовую сессию. Подключитесь снова'
/** For whoever calls, or answers, before the connection to the server is back. */
export const NO_LINE = 'Нет связи с сервером. Позвоните, когда она вернётся'

/** Another device of the user took this very call: the peer must not hear a goodbye. */
export function continuesElsewhere(call: Call): void {
  silenceTones()
  endLocally(call, 'ended')
  toast(ELSEWHERE)
}

function onVoiceLost(call: Call, reason: VoiceLoss): void {
  if (!isGoing(call)) return
  const replaced = reason === 'replaced'
  if (replaced && call.session.direction === 'incoming' && !call.everConnected) return continuesElsewhere(call)
  void hangUp({ silent: true })
  toast(replaced ? ELSEWHERE : call.everConnected ? UNCONFIRMED : NO_LINE)
}

/** Before the voice was claimed: with the next server connection it may be. */
export class LineBroke extends Error {
  override readonly name = 'LineBroke'
}

/** Rejects when the server connection breaks first, which ends nothing yet. */
async function claimVoice(call: Call): Promise<VoiceHandle> {
  const claim = { holds: false, broke: false }
  const onLost = (reason: VoiceLoss) => {
    if (claim.holds || reason !== 'connection') onVoiceLost(call, reason)
    else claim.broke = true
  }
  try {
    const voice = await startVoiceOwnership('call', onLost)
    claim.holds = true
    return voice
  } catch (error) {
    // The line may be dead for half a minute before anybody notices.
    throw claim.broke || error instanceof VoiceOwnerTimeout ? new LineBroke(NO_LINE, { cause: error }) : error
  }
}

/** Takes the account's voice and ends that of a cabin here. False when the call went on without it. */
export async function takeVoice(call: Call): Promise<boolean> {
  const voice = await claimVoice(call)
  const holds = () => isGoing(call) && voice.current()
  if (!holds()) {
    voice.release()
    return false
  }
  call.voice = voice
  await leaveRoomVoice()
  if (holds()) return true
  voice.release()
  return false
}

/** Whether sound may be opened and sent for the call. */
export const hasVoice = (call: Call): boolean => isGoing(call) && call.voice?.current() === true
