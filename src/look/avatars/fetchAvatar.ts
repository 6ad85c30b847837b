import { conditionOf } from '@/core/errorText'
import { loadCachedAvatar, saveCachedAvatar } from '@/look/avatars/avatarCache'
import {
  AVATAR_MAX_BASE64,
  AVATAR_MAX_BYTES,
  AVATAR_MAX_SIDE,
  type AvatarRecord,
  pngDataUrl,
  sha1Hex,
  validateAvatarPng,
} from '@/look/avatars/avatarImage'
import { AVATAR_DATA, AVATAR_METADATA, queryAvatarItems } from '@/look/avatars/avatarNodes'
import { type AvatarRun, isAvatarPeer, isAvatarRunCurrent, storeAvatar, takeToken } from '@/look/avatars/avatarRun'
import type { Element, XmppClient } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'

const wholeWithin = (text: string | undefined, least: number, most: number) =>
  /^\d+$/.test(text ?? '') && Number(text) >= least && Number(text) <= most

interface Announced {
  id: string
  bytes: number
}

/** The photo that the metadata names, if it is one that this program shows. */
function readInfo(infos: Element[]): Announced | undefined {
  const {
    id = '',
    bytes,
    width,
    height,
  } = infos.find(({ attrs }) => attrs.type === 'image/png' && !attrs.url)?.attrs ?? {}
  const isSide = (side: string | undefined) => side === undefined || wholeWithin(side, 1, AVATAR_MAX_SIDE)
  const valid = /^[\da-f]{40}$/i.test(id) && wholeWithin(bytes, 24, AVATAR_MAX_BYTES) && isSide(width) && isSide(height)
  return valid ? { id: id.toLowerCase(), bytes: Number(bytes) } : undefined
}

/** The photo itself, if it is byte for byte what the metadata announced. */
async function download(client: XmppClient, jid: string, { id, bytes }: Announced): Promise<string | undefined> {
  const items = await queryAvatarItems(client, jid, AVATAR_DATA, id)
  const base64 = items.find(({ attrs }) => attrs.id?.toLowerCase() === id)?.getChildText('data') ?? ''
  if (base64.length > AVATAR_MAX_BASE64) return undefined
  const dataUrl = pngDataUrl(base64.replaceAll(/\s/g, ''))
  const png = validateAvatarPng(dataUrl)
  return png?.length === bytes && (await sha1Hex(png)) === id ? dataUrl : undefined
}

/** What the JID announces now; none when that is what we know, or nothing that we can show. */
async function newRecord(
  run: AvatarRun,
  client: XmppClient,
  jid: string,
  mayGoOn: () => boolean,
): Promise<AvatarRecord | undefined> {
  const items = await queryAvatarItems(client, jid, AVATAR_METADATA)
  const metadata = items.map((item) => item.getChild('metadata')).find(Boolean)
  if (!metadata || !mayGoOn()) return undefined
  const infos = metadata.getChildren('info')
  if (infos.length === 0) return { id: '', dataUrl: null, updatedAt: Date.now() }
  const announced = readInfo(infos)
  if (!announced || announced.id === run.photos.get(jid)?.id) return undefined
  const dataUrl = await download(client, jid, announced)
  return dataUrl === undefined ? undefined : { id: announced.id, dataUrl, updatedAt: Date.now() }
}

async function recall(run: AvatarRun, jid: string, isWanted: () => boolean): Promise<void> {
  if (run.photos.has(jid)) return
  const stored = await loadCachedAvatar(run.owner, jid)
  const png = validateAvatarPng(stored?.dataUrl)
  const isSound = stored && (stored.dataUrl === null || (png && (await sha1Hex(png)) === stored.id))
  if (isSound && isWanted()) storeAvatar(run, jid, stored)
}

/**
 * Brings one photo up to date, from the device first and then from the JID's own space. Whatever fails leaves the
 * last known photo. Answers null when another fetch, a change or another account made this one pointless.
 */
export async function fetchContactAvatar(run: AvatarRun, jid: string): Promise<string | null> {
  if (!isAvatarRunCurrent(run) || !isAvatarPeer(run, jid)) return null
  const isNewest = takeToken(run, jid)
  const isWanted = () =>
    isAvatarRunCurrent(run) && isAvatarPeer(run, jid) && isNewest() && !(run.publishing && jid === run.owner)

  run.unanswered.delete(jid)
  try {
    await recall(run, jid, isWanted)
    const client = getXmpp()
    const mayGoOn = () => isWanted() && isAvatarRunCurrent(run, client ?? undefined)
    if (client && mayGoOn()) {
      const record = await newRecord(run, client, jid, mayGoOn)
      if (!mayGoOn()) return null
      if (record) {
        storeAvatar(run, jid, record)
        await saveCachedAvatar(run.owner, jid, record)
      }
    }
  } catch (error) {
    if (!conditionOf(error)) run.unanswered.add(jid)
  }
  return isWanted() ? (run.photos.get(jid)?.dataUrl ?? null) : null
}
