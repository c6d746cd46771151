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
  /** Presets by workflow id, also those that only an earlier version had. */
  readonly presets: UnknownRecord
}

/** Returns true if the package's last published version has the preset. */
export function isInLastVersion(preset: unknown): boolean {
  return isRecord(preset) && preset.isLeftOut !== true
}

export function livePresetPublishMetaKey(packageId: unknown): string {
  return `official_live_preset_publish_meta_${slug(packageId)}`
}

export function loadLivePresetPublishMeta(packageId: string): PublishMeta {
  const stored = readStored(livePresetPublishMetaKey(packageId))
  return isRecord(stored) ? { ...stored, presets: recordOf(stored.presets) } : { presets: {} }
}

/**
 * Stores the options of a package. Call this only after it was published. Presets that were left out stay with a mark,
 * so that they keep their ids if a later version has them again.
 */
export function saveLivePresetPublishMeta(packageId: string, options: LivePresetPublishOptions): void {
  if (!packageId) return
  const { title, version, authorName, livePresetId, folderName, primaryScriptId } = options
  const { presetOptions, assetRules, modelIds } = options
  const presets = Object.fromEntries(
    Object.entries(presetOptions).map(([scriptId, preset]) => [scriptId, presetMeta(scriptId, preset)]),
  )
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
    presets: { ...leftOut(loadLivePresetPublishMeta(packageId).presets, presets), ...presets },
    assetRules: Object.fromEntries(
      rules.map(([assetId, rule]) => [assetId, assetPublishRule(rule?.runtimeProtection)]),
    ),
    modelIds,
  })
  if (isStored) saveLivePresetAssetRuleMemory(assetRules)
}

/** Returns the earlier presets whose workflows and ids are not in the new version. */
function leftOut(earlier: UnknownRecord, published: Readonly<Record<string, PresetMeta>>): UnknownRecord {
  const ids = new Set<unknown>(Object.values(published).map(({ livePresetId }) => livePresetId))
  const others = Object.entries(earlier).filter(
    ([scriptId, preset]) => !Object.hasOwn(published, scriptId) && !ids.has(recordOf(preset).livePresetId),
  )
  return Object.fromEntries(others.map(([scriptId, preset]) => [scriptId, { ...recordOf(preset), isLeftOut: true }]))
}

type PresetMeta = ReturnType<typeof presetMeta>

function presetMeta(scriptId: string, preset: Partial<PresetOptions>) {
  return {
    livePresetId: slug(preset.livePresetId || scriptId),
    title: filledText(preset.title),
    ...textsOf(preset),
    folderName: firstFilledText(preset.folderName),
    folderOrder: lengthOr(preset.folderOrder),
    displayOrder: lengthOr(preset.displayOrder),
    hasOwnOrder: preset.hasOwnOrder === true,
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
