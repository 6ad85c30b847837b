/** `Object.assign` for state that changes in place: a field that isn't there, or of another type, doesn't compile. */
export function setFields<T extends object, K extends keyof T>(target: T, fields: Pick<T, K>): void {
  Object.assign(target, fields)
}
