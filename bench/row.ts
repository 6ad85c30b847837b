/** How often everything is measured; the median counts. */
export const RUNS = 5

/** One line of the table. */
export interface Row {
  what: string
  beside: string
  /** What was measured, as a person may read it. */
  measured: string
  goal: string
  reached: boolean
}

export function median(values: readonly number[]): number {
  const sorted = values.toSorted((a, b) => a - b)
  const middle = Math.floor(sorted.length / 2)
  return sorted.length % 2 === 1 ? sorted[middle]! : (sorted[middle - 1]! + sorted[middle]!) / 2
}

const round = (value: number) => (value >= 100 ? value.toFixed(0) : value.toPrecision(3))

/** The median of the first figures over that of the second. */
export function ratioRow(
  { what, beside, unit, most }: { what: string; beside: string; unit: string; most: number },
  values: readonly number[],
  others: readonly number[],
): Row {
  const [value, other] = [median(values), median(others)]
  return {
    what,
    beside,
    measured: `${(value / other).toFixed(2)} (${round(value)} / ${round(other)} ${unit})`,
    goal: `at most ${most}`,
    reached: value / other <= most,
  }
}

/** How many milliseconds the first figures are above the second, where those are so small that any ratio is large. */
export function extraRow(
  { what, beside, unit, most }: { what: string; beside: string; unit: string; most: number },
  values: readonly number[],
  others: readonly number[],
): Row {
  const [value, other] = [median(values), median(others)]
  return {
    what,
    beside,
    measured: `${round(value - other)} ms more (${round(value)} / ${round(other)} ${unit})`,
    goal: `at most ${most} ms more`,
    reached: value - other <= most,
  }
}

export function limitRow(what: string, value: number, unit: string, most: number): Row {
  return {
    what,
    beside: '',
    measured: `${round(value)} ${unit}`,
    goal: `at most ${most} ${unit}`,
    reached: value <= most,
  }
}

/** For what mustn't happen at all. */
export const noneRow = (what: string, count: number): Row => ({
  what,
  beside: '',
  measured: `${count}`,
  goal: 'none',
  reached: count === 0,
})

/** The worst of all runs counts. */
export function longestTaskRow(what: string, longest: readonly number[], most: number): Row {
  const worst = Math.max(...longest)
  return { ...limitRow(what, worst, 'ms', most), ...(worst === 0 && { measured: 'none over 50 ms' }) }
}

export const tableOf = (rows: readonly Row[]): string =>
  [
    '| What a person does | Beside | Measured | Goal | |',
    '| --- | --- | --- | --- | --- |',
    ...rows.map(
      ({ what, beside, measured, goal, reached }) =>
        `| ${what} | ${beside} | ${measured} | ${goal} | ${reached ? 'reached' : '**missed**'} |`,
    ),
  ].join('\n')
