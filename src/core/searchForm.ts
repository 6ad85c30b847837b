/** A text as searches compare it: few people type the dots of "ё". Every letter keeps its place. */
export const searchForm = (text: string): string => text.toLowerCase().replaceAll('ё', 'е')
