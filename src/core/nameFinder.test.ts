import { expect, test } from 'vitest'
import { nameFinder } from '@/core/nameFinder'

test.each([
  ['Борис', 'boris@space.test'],
  ['Клара', 'clara'],
  ['Сергей', 'sergey'],
  ['Артём', 'artyom'],
  ['Артем', 'artem'],
  ['Юля', 'yulya'],
  ['Юлия', 'Julia'],
  ['Дмитрий', 'dmitry'],
  ['Татьяна', 'tatyana'],
  ['Михаил', 'mikhail'],
  ['Ксения', 'xenia'],
  ['Щукин', 'shchukin'],
  ['boris', 'Борис Петрович'],
])('"%s" finds %s', (typed, name) => expect(nameFinder(typed)(name)).toBe(true))

test.each([
  ['Марина', 'maria'],
  ['тест', 'boris@space.test'], // else everybody
  ['ь', 'anna'],
])('"%s" does not find %s', (typed, name) => expect(nameFinder(typed)(name)).toBe(false))
