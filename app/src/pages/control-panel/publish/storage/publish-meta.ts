import {
  filledText,
  firstFilledText,
  isRecord,
  recordOf,
  type UnknownRecord,
} from '../../../../../../shared/records.ts'
import { readStored, writeStored } from '../../../../services/stored-json.ts'
import { wfNow } from '../../workflow/ids.ts'
import { lengthOr } from '../../workflow/values.ts'
import { assetPublishRule } from '../assets/protection.ts'
import { slug } from '../ids/slug.ts'
import type { LivePresetPublishOptions, PresetOptions, PresetTexts } from '../options.ts'
import { saveLivePresetAssetRuleMemory } from './asset-rules.ts'

/** Options of a package's last published version, as stored by this or an earlier launcher version. */
export interface PublishMeta extends UnknownRecord {
  readonly presets: UnknownRecord
}

export function livePresetPublishMetaKey(packageId: unknown): string {
  return `official_live_preset_publish_meta_${slug(packageId)}`
}

export function loadLivePresetPublishMeta(packageId: string): PublishMeta {
  const stored = readStored(livePresetPublishMetaKey(packageId))
  return isRecord(stored) ? { ...stored, presets: recordOf(stored.presets) } : { presets: {} }
}

/** Stores the options of a package. Call this only after it was published. */
export function saveLivePresetPublishMeta(packageId: string, options: LivePresetPublishOptions): void {
  if (!packageId) return
  const { title, version, authorName, livePresetId, folderName, primaryScriptId } = options
  const { presetOptions, assetRules, modelIds } = options
  const rules = Object.entries(assetRules).filter(([assetId]) => assetId !== '')
  const isStored = writeStored(livePresetPublishMetaKey(packageId), {
    packageId,
    title: filledText(title),
    version: version || '1.0.0',
    authorName: filledText(authorName),
    livePresetId: slug(livePresetId),
    folderName: filledText(folderName),
    primaryScriptId: filledText(primaryScriptId),
    savedAt: wfNow(),
    global: textsOf(options),
    presets: Object.fromEntries(
      Object.entries(presetOptions).map(([scriptId, preset]) => [scriptId, presetMeta(scriptId, preset)]),
    ),
    assetRules: Object.fromEntries(
      rules.map(([assetId, rule]) => [assetId, assetPublishRule(rule?.runtimeProtection)]),
    ),
    modelIds,
  })
  if (isStored) saveLivePresetAssetRuleMemory(assetRules)
}

function presetMeta(scriptId: string, preset: Partial<PresetOptions>) {
  return {
    livePresetId: slug(preset.livePresetId || scriptId),
    title: filledText(preset.title),
    ...textsOf(preset),
    folderName: firstFilledText(preset.folderName),
    folderOrder: lengthOr(preset.folderOrder),
    displayOrder: lengthOr(preset.displayOrder),
  }
}

function textsOf({ coverPath, previewPath, noteImagePath, authorNote }: Partial<PresetTexts>): PresetTexts {
  return {
    coverPath: filledText(coverPath),
    previewPath: filledText(previewPath),
    noteImagePath: filledText(noteImagePath),
    authorNote: filledText(authorNote),
  }
}
