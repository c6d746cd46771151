import { recordOf, textOf, type UnknownRecord } from '../../../../../shared/records.ts'
import { filledText } from '../workflow/values.ts'
import type { WorkflowScript } from '../workflow/workflow-records.ts'
import { loadLivePresetPublishMeta } from './memory/publish-meta.ts'
import type { LivePresetPublishOptions } from './options.ts'
import { packageIdOf, presetIdsOf } from './package.ts'

/**
 * Names of presets that streamers have, and lose with this version: a package replaces the last one whole. `installed` are
 * the presets on this computer, which tell of the last version where it was published from another one.
 */
export function lostPresets(
  scripts: readonly WorkflowScript[],
  options: LivePresetPublishOptions,
  installed: readonly UnknownRecord[],
): readonly string[] {
  const packageId = packageIdOf(scripts, options)
  const { presets, version } = loadLivePresetPublishMeta(packageId)
  const listed = installed.filter(preset => preset.packageId === packageId)
  const published = version ? Object.values(presets).map(recordOf) : listed
  const kept = new Set(presetIdsOf(scripts, options, presets).values())
  return published
    .filter(({ livePresetId }) => !kept.has(textOf(livePresetId)))
    .map(({ livePresetId, title }) => {
      const known = listed.find(preset => preset.livePresetId === livePresetId)
      return filledText(title, known?.title, livePresetId)
    })
}
