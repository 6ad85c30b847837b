let archiveCatchUpActive = false

/** While old messages stream in, their times say nothing of now. */
export function setArchiveCatchUpActive(active: boolean): void {
  archiveCatchUpActive = active
}
export const isArchiveCatchUpActive = (): boolean => archiveCatchUpActive
