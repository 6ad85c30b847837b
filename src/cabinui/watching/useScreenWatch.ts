/*
 * Ties one watch to a component's life: an effect starts and ends it, another tells it of each
 * relevant change, and its view comes back as a subscription.
 */
import { useEffect, useState, useSyncExternalStore } from 'react'
import type { CabinMediaState } from '@/cabinmedia/state/cabinMediaState'
import { ScreenWatch, type WatchView } from '@/cabinui/watching/screenWatch'
import { usePageVisible } from '@/core/window/usePageVisible'
import { useSession } from '@/core/session/sessionStore'

interface Watching {
  account: string
  room: string
  /** The others who show their screens. */
  sharers: readonly string[]
  /** Nobody is watched by himself. */
  disabled: boolean
  media: CabinMediaState
}

/** For a screen that is made anew for each account and cabin. */
export function useScreenWatch({ account, room, sharers, disabled, media }: Watching): {
  watch: ScreenWatch
  view: WatchView
} {
  // Made once, so a later change of account or room would not reach it.
  const [watch] = useState(() => new ScreenWatch(account, room))
  const visible = usePageVisible()
  const online = useSession(({ conn }) => conn === 'online')
  // As a string, a new array with the same names doesn't run the effect again.
  const names = JSON.stringify(sharers)
  const { stream, watchingNick, connectingNick } = media
  // Runs before the effect below: a watch that hasn't started asks for nobody.
  useEffect(() => watch.start(), [watch])
  useEffect(
    () => watch.follow(JSON.parse(names) as string[], disabled),
    [watch, names, disabled, visible, online, media.room, stream, watchingNick, connectingNick],
  )
  return { watch, view: useSyncExternalStore(watch.subscribe, watch.view) }
}
