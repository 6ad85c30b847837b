/** What a figure can dance, by the name that people read. "groove" and "minor" never come from a genre. */
export const DANCE_STYLE_LABELS = {
  groove: 'Грув',
  flow: 'Плавный танец',
  rock: 'Рок',
  metal: 'Метал',
  rap: 'Рэп',
  minor: 'Минор',
  salsa: 'Сальса',
  electro: 'Электро',
  waltz: 'Вальс',
  classical: 'Классика',
} as const

export type DanceStyle = keyof typeof DANCE_STYLE_LABELS
/** In the order in which they are compared. */
export const DANCE_STYLES = Object.keys(DANCE_STYLE_LABELS) as readonly DanceStyle[]

const word = (text: string) => `(?<![a-z0-9_])${text}(?![a-z0-9_])`

/** The first that fits: "Death Metal" is metal, "Symphonic Rock" rock. */
const STYLES: readonly (readonly [DanceStyle, RegExp])[] = [
  ['waltz', /waltz|вальс/],
  ['salsa', /salsa|mambo|cumbia|bachata|merengue|сальса|мамбо|кумбия|бачата|меренге/],
  ['rap', new RegExp(`${word('(?:rap|drill|grime|trap)')}|hip.?hop|gangsta|рэп|хип.?хоп|дрилл`)],
  ['metal', /metal|deathcore|thrash|djent|метал|дэткор|трэш-мет/],
  ['rock', /rock|punk|grunge|рок|панк|гранж/],
  [
    'electro',
    new RegExp(
      `electro|techno|house|trance|dubstep|rave|${word('edm')}|drum\\s*(?:and|&)\\s*bass|электрон|техно|хаус|транс`,
    ),
  ],
  [
    'classical',
    new RegExp(
      `${word('(?:classical|opera)')}|symphon|chamber music|sonata|concerto|orchestr|классик|симфон|сонат|опера|оркестр`,
    ),
  ],
  ['flow', /ambient|meditative|acoustic|chillout|эмбиент|медитатив|акустик/],
]

export function danceStyleForGenre(genre: string | undefined): DanceStyle | undefined {
  const text = (genre ?? '').toLowerCase().replace(/[‐‑–—]/g, '-')
  return STYLES.find(([, words]) => words.test(text))?.[0]
}
