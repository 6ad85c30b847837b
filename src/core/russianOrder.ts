let order: Intl.Collator | undefined

/** One collator for every list: making one costs more than sorting with it, so it also waits until something is sorted. */
export const russianOrder = {
  compare: (a: string, b: string): number => (order ??= new Intl.Collator('ru')).compare(a, b),
}
