import { useState } from 'react'
import type { CabinDiagnosticsPeerEntry } from '@/cabins/journal/journalFormat'
import { cabinPeerLabel, connectionStateText } from '@/cabinui/journal/journalWords'
import { peerRows } from '@/cabinui/journal/peerRows'
import { Disclosure } from '@/look/controls/Disclosure'
import { Facts } from '@/look/controls/Facts'

/** One connection of the conversation. It remembers the sample before the last, for the rates. */
export function ConnectionPanel({ entry }: { entry: CabinDiagnosticsPeerEntry }) {
  const { media, state } = entry
  const [samples, setSamples] = useState({ last: media, earlier: media })
  if (media && media.sampledAt !== samples.last?.sampledAt) setSamples({ last: media, earlier: samples.last })
  const title = `${cabinPeerLabel(entry)} · ${connectionStateText(media?.connection ?? state)}`
  return (
    <Disclosure title={title}>
      <Facts rows={peerRows(entry, samples.earlier ?? undefined)} />
    </Disclosure>
  )
}
