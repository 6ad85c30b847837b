/** Made at first use: the login form needs no words for numbers. */
let rules: Intl.PluralRules | undefined

/** The word that goes with a number: "файл" with 1, "файла" with 2, "файлов" with 5. */
export function wordFor(count: number, one: string, few: string, many: string): string {
  const form = (rules ??= new Intl.PluralRules('ru')).select(count)
  return form === 'one' ? one : form === 'few' ? few : many
}

/** "1 файл", "2 файла", "5 файлов". */
export const countOf = (count: number, one: string, few: string, many: string): string =>
  `${count} ${wordFor(count, one, few, many)}`
