import { reportTresicError } from '@/cabinui/reportTresicError'

/** Does what the user asked for, and tells him when it fails. */
export const attempt = (work: () => Promise<unknown>): void => void work().catch(reportTresicError)
