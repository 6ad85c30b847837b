const KIB = 1024
const MIB = KIB * KIB

export function formatByteSize(bytes: number): string {
  if (bytes < KIB) return `${bytes} Б`
  return bytes < MIB ? `${Math.round(bytes / KIB)} КБ` : `${(bytes / MIB).toFixed(1)} МБ`
}
