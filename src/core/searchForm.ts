/** A text as searches compare it: few people type the dots of "ё". Every letter keeps its place. */
export const searchForm = (text: string): string => text.toLowerCase().replaceAll('ё', 'е')

/** A name of five "е" gets each form with up to two dotted ones, and each costs a question to the server. */
const MOST_SPELLINGS = 16

/** How others may have written a text, with the dots of "ё" or without: those with the fewest first. */
export function otherSpellings(text: string): string[] {
  const spellings = [text.replaceAll('ё', 'е').replaceAll('Ё', 'Е')]
  for (const spelling of spellings) {
    const afterDots = spelling.search(/ё[^ё]*$/i) + 1
    for (let at = afterDots; at < spelling.length && spellings.length < MOST_SPELLINGS; at++) {
      const dotted = { е: 'ё', Е: 'Ё' }[spelling[at]!]
      if (dotted) spellings.push(spelling.slice(0, at) + dotted + spelling.slice(at + 1))
    }
  }
  return spellings.filter((spelling) => spelling !== text)
}
