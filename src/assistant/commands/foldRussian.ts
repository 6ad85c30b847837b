export const lowerCaseRu = (text: string): string => text.toLocaleLowerCase('ru-RU')

/** For comparisons: people write "е" for "ё". */
export const foldRussian = (text: string): string => lowerCaseRu(text).replaceAll('ё', 'е')
