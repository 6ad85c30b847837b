import { bareJid, localPart } from '@/core/jid'
import { isRecord } from '@/core/json'
import { writeItem } from '@/core/storedItem'
import { changeNotice } from '@/link/changeNotice'
import { isLinkNumber, readStoredEntries } from '@/link/storedForms'

/** The computers that each account of this device connected to last. */

const STORAGE_KEY = 'tremzor.link.recent.v1'
const MAX_LINKS = 6
const LONGEST_NAME = 80

export interface RecentLink {
  jid: string
  /** The computer's number. */
  id: string
  name: string
  at: number
}

const changes = changeNotice()
export const subscribeRecentLinks = changes.subscribe
export const recentLinksVersion = changes.version

const isTime = (at: unknown): at is number => typeof at === 'number' && Number.isFinite(at) && at > 0

function parseRecentLink(value: unknown): RecentLink | undefined {
  if (!isRecord(value) || typeof value.jid !== 'string' || typeof value.id !== 'string') return undefined
  const jid = bareJid(value.jid)
  const id = value.id.replace(/\D/g, '')
  const name = typeof value.name === 'string' ? value.name.trim().slice(0, LONGEST_NAME) : ''
  return jid && isLinkNumber(id) && isTime(value.at)
    ? { jid, id, name: name || localPart(jid), at: value.at }
    : undefined
}

const readAll = () => readStoredEntries(STORAGE_KEY)

function write(account: string, links: readonly RecentLink[]): void {
  const all = readAll()
  if (links.length) all.set(account, links)
  else all.delete(account)
  writeItem(STORAGE_KEY, JSON.stringify(Object.fromEntries(all))) // if not, a shortcut is missing, no more
  changes.tell()
}

/** Newest first. */
export function getRecentLinks(account: string): RecentLink[] {
  const stored = readAll().get(bareJid(account))
  const links = Array.isArray(stored) ? stored.flatMap((value) => parseRecentLink(value) ?? []) : []
  return links.toSorted((a, b) => b.at - a.at).slice(0, MAX_LINKS)
}

/** One entry a contact: that of the computer used last. */
export function addRecentLink(account: string, link: Omit<RecentLink, 'at'> & { at?: number }): void {
  const owner = bareJid(account)
  const newest = parseRecentLink({ ...link, at: isTime(link.at) ? link.at : Date.now() })
  if (!owner || !newest) return
  const others = getRecentLinks(owner).filter(({ jid }) => jid !== newest.jid)
  write(owner, [newest, ...others].slice(0, MAX_LINKS))
}

export function forgetRecentLink(account: string, jid: string): void {
  const links = getRecentLinks(account)
  const left = links.filter((link) => link.jid !== bareJid(jid))
  if (left.length < links.length) write(bareJid(account), left)
}
