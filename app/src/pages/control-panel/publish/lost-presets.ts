import { filledText, recordOf, textOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { WorkflowScript } from '../workflow/workflow-records.ts'
import type { LivePresetPublishOptions } from './options.ts'
import { packageIdOf, presetIdsOf } from './package.ts'
import { isInLastVersion, loadLivePresetPublishMeta } from './storage/publish-meta.ts'

/**
 * Returns the names of presets that streamers would lose: a new version replaces the whole package. `installed` are the
 * presets on this computer, used if the last version was published from another computer.
 */
export function lostPresets(
  scripts: readonly WorkflowScript[],
  options: LivePresetPublishOptions,
  installed: readonly UnknownRecord[],
): readonly string[] {
  const packageId = packageIdOf(scripts, options)
  const { presets, version } = loadLivePresetPublishMeta(packageId)
  const listed = installed.filter(preset => preset.packageId === packageId)
  const published = version ? Object.values(presets).filter(isInLastVersion).map(recordOf) : listed
  const kept = new Set(presetIdsOf(scripts, options, presets).values())
  return published
    .filter(({ livePresetId }) => !kept.has(textOf(livePresetId)))
    .map(({ livePresetId, title }) => {
      const known = listed.find(preset => preset.livePresetId === livePresetId)
      return filledText(title, known?.title, livePresetId)
    })
}
