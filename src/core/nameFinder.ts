import { searchForm } from '@/core/searchForm'

const RUSSIAN = 'абвгдежзийклмнопрстуфхцчшщъыьэюя'.split('')
const LATIN = 'a b v g d e zh z i i k l m n o p r s t u f h ts ch sh sch  i  e iu ia'.split(' ')

/** Of the usual ways to write a sound, one stands for all. "Ё" is searched as "е". */
const SOUNDS: Readonly<Record<string, string>> = Object.assign(
  { йо: 'e', yo: 'e', jo: 'e', y: 'i', j: 'i', shch: 'sch', kh: 'h', ph: 'f', c: 'k', w: 'v', x: 'ks' },
  ...RUSSIAN.map((letter, at) => ({ [letter]: LATIN[at]! })),
)

/** How a name sounds, whichever letters it is written in. */
export const soundForm = (name: string): string =>
  searchForm(name)
    .replace(/йо|[jy]o|shch|[kp]h|c(?!h)|[а-яjywx]/g, (spelling) => SOUNDS[spelling]!)
    .replace(/([a-z])\1+/g, '$1')

/**
 * Whether somebody is called so (3), or the name has that word (2), a word that begins so (1), or none. Of "Коля", "Оля
 * юбилей" and "Оля" the last one is meant by "оля".
 */
export function nameFit(name: string, typed: string): 3 | 2 | 1 | 0 {
  const [words, sought] = [name, typed].map((text) => ` ${soundForm(text.replace(/@\S*/g, ''))} `) as [string, string]
  if (words === sought) return 3
  return words.includes(sought) ? 2 : words.includes(sought.trimEnd()) ? 1 : 0
}

/**
 * What finds somebody by what was typed: his name or address as it is written, or as it sounds. People look for "Борис",
 * whose login is boris. Of an address only the login sounds: everybody shares the rest.
 */
export function nameFinder(typed: string): (name: string) => boolean {
  const [letters, sound] = [searchForm(typed), soundForm(typed)]
  return (name) =>
    searchForm(name).includes(letters) || (sound !== '' && soundForm(name.replace(/@\S*/g, '')).includes(sound))
}
