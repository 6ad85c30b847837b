/** What stands in the form of a new cabin, which outlives a look into the open one. */
export interface NewCabinDraft {
  open: boolean
  name: string
  pin: string
  /** Bare addresses of those who may see it. */
  chosen: ReadonlySet<string>
}

export const EMPTY_DRAFT: NewCabinDraft = { open: false, name: 'Гостиная', pin: '', chosen: new Set() }

export const pinOf = (typed: string): string => typed.replace(/\D/g, '').slice(0, 4)
