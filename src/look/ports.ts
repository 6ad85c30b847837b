import { port } from '@/core/ports'

/** A hook: the profile level of an account as its own space knows it. */
export const useContactLevel = port((_jid: string | undefined): number | undefined => undefined)
