import { features } from '../../config/features.ts'
import { apiService } from '../../services/api-service.ts'
import { i18n } from '../../services/i18n.ts'
import { showWarning } from '../../utils/toast.ts'
import type { Launch } from './launch.ts'
import { findModelAgain } from './launch-decisions.ts'

/**
 * Returns true if the model's files were deleted, and tells the user where to get them again. Call this before VTube
 * Studio is started or restarted for the model. False while the folder can't be read.
 */
export async function reportDeletedModel({ page, entry, start, displayName: model }: Launch): Promise<boolean> {
  if (!entry) return false
  const found = await apiService.scanModelCatalog(start.folder, start.isGlobal).catch(() => [entry])
  if (findModelAgain(found, entry.path, entry)) return false
  page.hideProgress()
  showWarning(i18n.t(textFor(entry.source_type), { model }))
  void page.refreshModels()
  return true
}

function textFor(sourceType: string): string {
  if (sourceType === 'plain') return 'models.deleted.plain'
  return features.isGlobal() ? 'models.deleted.bought' : 'models.deleted.inShop'
}
