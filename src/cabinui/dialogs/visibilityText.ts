const MOST_NAMES = 3

/** Who sees a cabin besides the user. */
function cabinVisibilityText(names: readonly string[]): string {
  const known = names.map((name) => name.trim()).filter(Boolean)
  return known.length > 0 ? `Видят каюту: вы, ${known.join(', ')}` : 'Видят каюту: только вы'
}

/** The same in one line, however many they are. */
export const cabinVisibilitySummary = (names: readonly string[]): string =>
  names.length > MOST_NAMES ? `Видят каюту: вы и ещё ${names.length}` : cabinVisibilityText(names)

export const OTHERS_WONT_SEE = 'Остальные эту каюту в списке не увидят.'
