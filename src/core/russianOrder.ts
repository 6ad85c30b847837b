/** One collator for every list: making one costs more than sorting with it. */
export const russianOrder = new Intl.Collator('ru')
