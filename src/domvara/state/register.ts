/** Data that the household's devices share: the higher revision counts. */
export interface ReplicatedValue<T> {
  rev: number
  /** When it was changed, and by which window. */
  at: number
  by: string
  value: T
}

export const initialReplicated = <T>(value: T): ReplicatedValue<T> => ({ rev: 0, at: 0, by: '', value })

export const nextReplicated = <T>(
  { rev }: ReplicatedValue<T>,
  value: T,
  by: string,
  at: number,
): ReplicatedValue<T> => ({
  rev: rev + 1,
  at,
  by,
  value,
})
