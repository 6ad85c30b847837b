import { makeId } from '@/core/ids'

const MAX_LENGTH = 24

/** The id of a request or a search. */
export const makeLinkSid = (prefix: 'sid' | 'find'): string => makeId(prefix).slice(0, MAX_LENGTH)
