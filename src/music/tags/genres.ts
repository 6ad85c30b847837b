/** The numbered genres of old tags, as far as the program knows them. */
const GENRES = new Map([
  [1, 'Classic Rock'],
  [6, 'Grunge'],
  [7, 'Hip-Hop'],
  [9, 'Metal'],
  [15, 'Rap'],
  [17, 'Rock'],
  [18, 'Techno'],
  [22, 'Death Metal'],
  [25, 'Euro-Techno'],
  [26, 'Ambient'],
  [31, 'Trance'],
  [32, 'Classical'],
  [35, 'House'],
  [40, 'Alternative Rock'],
  [43, 'Punk'],
  [45, 'Meditative'],
  [47, 'Instrumental Rock'],
  [51, 'Techno-Industrial'],
  [52, 'Electronic'],
  [59, 'Gangsta'],
  [68, 'Rave'],
  [73, 'Acid Punk'],
  [78, 'Rock & Roll'],
  [79, 'Hard Rock'],
  [81, 'Folk-Rock'],
  [92, 'Progressive Rock'],
  [93, 'Psychedelic Rock'],
  [94, 'Symphonic Rock'],
  [99, 'Acoustic'],
  [103, 'Opera'],
  [104, 'Chamber Music'],
  [105, 'Sonata'],
  [106, 'Symphony'],
  [121, 'Punk Rock'],
  [124, 'Euro-House'],
  [127, 'Drum & Bass'],
  [128, 'Club-House'],
  [129, 'Hardcore Techno'],
  [137, 'Heavy Metal'],
  [138, 'Black Metal'],
  [141, 'Christian Rock'],
  [144, 'Thrash Metal'],
])

export const id3GenreName = (number: number): string | undefined => GENRES.get(number)

const LONGEST_GENRE = 80

/** A genre as tags write it: words, a number, or a number in brackets before the words. */
export function parseGenreText(text: string): string | undefined {
  const reference = /^\((\d{1,3})\)/.exec(text)
  const rest = text
    .slice(reference?.[0].length ?? 0)
    .replaceAll('\0', ' / ')
    .trim()
    .slice(0, LONGEST_GENRE)
  if (/^\d{1,3}$/.test(rest)) return id3GenreName(Number(rest))
  return rest || (reference ? id3GenreName(Number(reference[1])) : undefined)
}
