export const lowerCaseRu = (text: string): string => text.toLocaleLowerCase('ru-RU')

export { searchForm as foldRussian } from '@/core/searchForm'
