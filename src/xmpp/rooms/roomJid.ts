import { appConfig } from '@/core/config'
import { bareJid, localPart } from '@/core/jid'
import { getDomain, getLocalJid } from '@/xmpp/client/sessionRuntime'

/** The room service of a domain; of the account's own one without it. */
export const mucServiceHost = (domain?: string): string => `groups.${domain || getDomain() || appConfig.domain}`

/** The nick of somebody who chose none. */
export const nickFromJid = (jid?: string | null): string => localPart(jid || getLocalJid() || '') || 'user'

/** Cabins of a circle let in only whom the server confirms as its member. */
export const isCircleCabin = (jid: string): boolean => bareJid(jid).startsWith('music-circle-')
