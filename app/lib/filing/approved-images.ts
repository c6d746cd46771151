import path from 'node:path'
import type { ReportImageFile } from '../../../shared/filing.ts'

const APPROVED_LIMIT = 80

/** Files that may be uploaded, the oldest first: only those that the assistant has listed or the user has picked. */
const approvedImagePaths = new Set<string>()

export function rememberApproved(images: readonly ReportImageFile[]): void {
  for (const image of images) {
    approvedImagePaths.add(image.path)
    const [oldest = ''] = approvedImagePaths
    if (approvedImagePaths.size > APPROVED_LIMIT) approvedImagePaths.delete(oldest)
  }
}

export function isApproved(file: string): boolean {
  return approvedImagePaths.has(path.resolve(file))
}
