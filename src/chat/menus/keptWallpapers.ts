import { useEffect, useState } from 'react'
import { fromBase64 } from '@/core/bytes'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { makeId } from '@/core/ids'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { changeRecord } from '@/core/recordDatabase'

/*
 * The pictures behind chats lie in the database: two that move would fill local storage, which everything else needs.
 * The preferences of a chat have a mark, another one for each picture. Earlier versions had the picture itself there.
 */

const MARK = 'kept:'
const recordKey = (jid: string) => `tremzor.wallpaper.${bareJid(jid)}`

/** By mark: what was shown once shows at once. */
const addresses = new Map<string, string>()

/** Rejects when there is no room for the picture; the former one then stays. */
export async function keepWallpaper(jid: string, picture: Blob): Promise<void> {
  await changeRecord(recordKey(jid), () => picture)
  useChatPrefs.getState().setWallpaper(jid, makeId(MARK))
}

export function removeWallpaper(jid: string): void {
  useChatPrefs.getState().setWallpaper(jid, null)
  changeRecord(recordKey(jid), () => null).catch(() => {}) // what stays only takes room
}

async function readWallpaper(jid: string, mark: string): Promise<string | undefined> {
  let picture: unknown
  await changeRecord(recordKey(jid), (stored) => void (picture = stored))
  if (!(picture instanceof Blob)) return undefined
  if (!addresses.has(mark)) addresses.set(mark, URL.createObjectURL(picture))
  return addresses.get(mark)
}

/** The address of the picture behind a chat. */
export function useWallpaper(jid: string): string | undefined {
  const wallpaper = useChatPrefs((prefs) => prefs.get(jid).wallpaper) ?? undefined
  const [, setReady] = useState('')
  const isAwaited = wallpaper?.startsWith(MARK) && !addresses.has(wallpaper)
  useEffect(() => {
    if (isAwaited)
      readWallpaper(jid, wallpaper!).then(setReady as (address?: string) => void, (error: unknown) =>
        log.warn('ui', 'a wallpaper was not read', { error }),
      )
  }, [jid, wallpaper, isAwaited])
  return wallpaper?.startsWith(MARK) ? addresses.get(wallpaper) : wallpaper
}

/** Takes the pictures of earlier versions out of local storage. */
export async function moveWallpapers(): Promise<void> {
  for (const [jid, { wallpaper }] of Object.entries(useChatPrefs.getState().byJid)) {
    const [, type, base64] = /^data:([^;,]+);base64,(.*)$/s.exec(wallpaper ?? '') ?? []
    if (base64) await keepWallpaper(jid, new Blob([fromBase64(base64)], { type }))
  }
}
