import { type DeskLink, isDeskCurrent, sendDeskMessage, usableDesk } from '@/link/desk/deskLink'
import { type DeskQuality, patchDeskState } from '@/link/desk/deskState'

interface Preset {
  maxBitrate?: number
  scaleResolutionDownBy: number
  degradationPreference: RTCDegradationPreference
}

const PRESETS: Record<DeskQuality, Preset> = {
  sharp: { maxBitrate: 8_000_000, scaleResolutionDownBy: 1, degradationPreference: 'maintain-resolution' },
  fast: { maxBitrate: 1_500_000, scaleResolutionDownBy: 1.5, degradationPreference: 'maintain-framerate' },
  auto: { scaleResolutionDownBy: 1, degradationPreference: 'balanced' },
}

/** Chooses between a sharp and a fluent picture. Only the host sends one: the others ask for it. */
export function setDeskQuality(quality: DeskQuality): void {
  const link = usableDesk()
  if (!link) return
  patchDeskState({ quality })
  if (link.role === 'host') void applyDeskQuality(quality, link)
  else sendDeskMessage({ t: 'quality', q: quality }, link)
}

export async function applyDeskQuality(quality: DeskQuality, link: DeskLink): Promise<void> {
  const sender = link.screen
  if (!sender?.track || !isDeskCurrent(link)) return
  const { maxBitrate, scaleResolutionDownBy, degradationPreference } = PRESETS[quality]
  const parameters = sender.getParameters()
  const [first, ...others] = parameters.encodings.length > 0 ? parameters.encodings : [{}]
  const { maxBitrate: _before, ...kept } = first!
  const encoding = { ...kept, scaleResolutionDownBy, ...(maxBitrate && { maxBitrate }) }
  await sender.setParameters({ ...parameters, degradationPreference, encodings: [encoding, ...others] }).catch(() => {}) // the picture goes on as it was
}
