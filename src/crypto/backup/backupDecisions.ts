import { decisionsRestored } from '@/core/decisionCopy'
import { changeTrustMap, readTrustMap, type TrustMap } from '@/crypto/trust/trustMap'
import type { OmemoSnapshot } from '@/crypto/worker/protocol'

/** Earlier versions open these files too. They take what is named so out of the keys and forget it. */
const DECISIONS = 'devices:decisions'

/** Adds to a backup's keys whom the user confirmed and refused. */
export async function withDecisions(keys: OmemoSnapshot): Promise<OmemoSnapshot> {
  await decisionsRestored()
  return { ...keys, [DECISIONS]: readTrustMap() }
}

export function splitDecisions(opened: OmemoSnapshot): { identity: OmemoSnapshot; decisions: TrustMap } {
  const { [DECISIONS]: decisions, ...identity } = opened
  return { identity, decisions: (decisions ?? {}) as TrustMap }
}

type Entries = [key: string, level: string][]

/** What a map has about each device. */
function devicesOf(map: TrustMap): Map<string, Entries> {
  const devices = new Map<string, Entries>()
  for (const entry of Object.entries(map)) {
    const device = entry[0].replace(/^(?:roster|refused):/, '').replace(/:fp:.*/, '')
    devices.set(device, [...(devices.get(device) ?? []), entry])
  }
  return devices
}

/** By the user. "untrusted" alone also arises by itself, but earlier versions kept no more of a refusal. */
const isDecided = (entries: Entries) =>
  entries.some(([key, level]) => level === 'verified' || key.startsWith('refused:'))
const isDistrusted = (entries: Entries) => entries.some(([, level]) => level === 'untrusted')

/** Brings a backup's decisions back. What the user decided here since counts more. */
export async function takeDecisions(decisions: TrustMap): Promise<void> {
  await decisionsRestored()
  const here = devicesOf(readTrustMap())
  const changes: Record<string, string | undefined> = {}
  for (const [device, entries] of devicesOf(decisions)) {
    const known = here.get(device) ?? []
    if (isDecided(known) || (isDistrusted(known) && !isDecided(entries))) continue
    // A device has several entries, which contradict those of another time.
    for (const [key] of known) changes[key] = undefined
    Object.assign(changes, Object.fromEntries(entries))
  }
  changeTrustMap(changes)
}
