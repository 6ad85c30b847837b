const rules = new Intl.PluralRules('ru')

/** "1 файл", "2 файла", "5 файлов". */
export function countOf(count: number, one: string, few: string, many: string): string {
  const form = rules.select(count)
  return `${count} ${form === 'one' ? one : form === 'few' ? few : many}`
}
