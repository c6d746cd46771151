const KB = 1024
const MB = 1024 * KB
const GB = 1024 * MB

/** A size in bytes as a short text. The unit is chosen before rounding. */
export function formatSize(bytes: number | null | undefined): string {
  if (!bytes) return '0 B'
  if (bytes < KB) return `${bytes} B`
  if (bytes < MB) return `${(bytes / KB).toFixed(1)} KB`
  if (bytes < GB) return `${(bytes / MB).toFixed(1)} MB`
  return `${(bytes / GB).toFixed(1)} GB`
}
