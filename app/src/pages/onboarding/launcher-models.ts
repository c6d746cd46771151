import { comparable } from '../../../../shared/records.ts'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import { configService } from '../../services/config-service.ts'
import { modelsNameMatches } from '../models/launch-decisions.ts'
import { modelsPage } from '../models/models-page.ts'

export function encryptedLauncherModels(): readonly ModelCatalogEntry[] {
  return modelsPage.models.filter(entry => entry.source_type === 'encrypted')
}

/** Returns the encrypted model that the user launched last, else the first one that can be launched. */
export function pickLightModeLaunchModel(
  models = encryptedLauncherModels(),
  recentNames = configService.getRecentModels(),
): ModelCatalogEntry | undefined {
  const launchable = models.filter(({ path, corrupted }) => path && !corrupted)
  const recent = recentNames.map(comparable).filter(Boolean)
  const recentlyUsed = recent.flatMap(name => launchable.find(model => modelNames(model).includes(name)) ?? [])
  return recentlyUsed[0] ?? launchable[0]
}

function modelNames({ product_name, model_name, name, path }: ModelCatalogEntry): readonly string[] {
  return [product_name, model_name, name, path].flatMap(known => (known ? comparable(known) : []))
}

export function modelImageOf(modelName: string): string | undefined {
  return encryptedLauncherModels().find(model => modelsNameMatches(model, modelName))?.iconBase64
}
