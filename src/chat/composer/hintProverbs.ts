/** Russian sayings, one line each. */
export const hintProverbs = `
Без труда не вытащишь и рыбку из пруда.
Семь раз отмерь, один раз отрежь.
Тише едешь – дальше будешь.
`
  .trim()
  .split('\n')
