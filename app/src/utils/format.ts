const KB = 1024
const MB = 1024 * KB
const GB = 1024 * MB

/** Formats a size in bytes, such as "1.5 MB". The unit is chosen before rounding, so 1023.99 KB becomes "1024.0 KB". */
export function formatSize(bytes: number | null | undefined): string {
  if (!bytes) return '0 B'
  if (bytes < KB) return `${bytes} B`
  if (bytes < MB) return `${(bytes / KB).toFixed(1)} KB`
  if (bytes < GB) return `${(bytes / MB).toFixed(1)} MB`
  return `${(bytes / GB).toFixed(1)} GB`
}
