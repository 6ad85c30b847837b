import { useEffect, useEffectEvent, useState } from 'react'
import type { AudioApps, ShareSources } from '@/callui/pickers/screenChoice'
import { isSelectableAudioInputId } from '@/calls/capture/selectedAudioInput'
import { hostMedia } from '@/core/host/hostMedia'
import { type DisplayAudioApps, type DisplaySource, platformBridge, shellHas } from '@/core/platform/bridgeTypes'
import { requestGeneration } from '@/core/requestGeneration'

/* What the screen picker offers to choose from. Each list belongs to the newest request alone. */

export type LoadSources = () => Promise<readonly DisplaySource[] | null>

/** Null: the system shows its own chooser. */
export const listDisplaySources: LoadSources = async () => {
  const answer = await hostMedia.displaySources()
  if (answer.ok) return answer.value
  if (answer.reason === 'unsupported') return null
  throw new Error(answer.message)
}

/** What a list answered in this round; undefined while it loads. `load` never fails. */
function useAnswer<T>(load: (() => Promise<T>) | undefined, round: number): T | undefined {
  const [answer, setAnswer] = useState<{ round: number; value: T }>()
  const ask = useEffectEvent(() => load?.())
  useEffect(() => {
    let wanted = true
    void ask()?.then((value) => {
      if (wanted) setAnswer({ round, value })
    })
    return () => void (wanted = false)
  }, [round])
  return answer?.round === round ? answer.value : undefined
}

export function useShareSources(load: LoadSources | undefined) {
  const [round, setRound] = useState(0)
  const answer = useAnswer(load && (() => load().catch(() => 'failed' as const)), round)
  const failed = answer === 'failed'
  const sources: ShareSources = load ? (failed ? [] : answer) : null
  return { sources, failed, reload: () => setRound(round + 1) }
}

async function listAudioApps(): Promise<DisplayAudioApps> {
  const answer = await platformBridge()
    ?.listDisplayAudioApps?.()
    .catch(() => undefined)
  return answer?.supported === true && Array.isArray(answer.apps) ? answer : { supported: false, apps: [] }
}

/** The programs whose sound the shell can capture; asked anew in each round. */
export function useAudioApps(sound: boolean, round: number): AudioApps {
  const offered = sound && shellHas('listDisplayAudioApps')
  const apps = useAnswer(offered ? listAudioApps : undefined, round)
  return offered ? (apps ?? 'loading') : 'none'
}

interface AudioInput {
  id: string
  label: string
}

/** Undefined until the first list came. */
export function useAudioInputs(round: number): readonly AudioInput[] | undefined {
  const [inputs, setInputs] = useState<readonly AudioInput[]>()
  useEffect(() => {
    const request = requestGeneration()
    const list = async () => {
      const isCurrent = request.begin()
      const devices = await navigator.mediaDevices.enumerateDevices().catch(() => [])
      const found = devices
        .filter(({ kind, label, deviceId }) => kind === 'audioinput' && label && isSelectableAudioInputId(deviceId))
        .map(({ deviceId: id, label }) => ({ id, label }))
      if (isCurrent()) setInputs(found)
    }
    const again = () => void list()
    again()
    navigator.mediaDevices.addEventListener('devicechange', again)
    return () => {
      request.retire()
      navigator.mediaDevices.removeEventListener('devicechange', again)
    }
  }, [round])
  return inputs
}
