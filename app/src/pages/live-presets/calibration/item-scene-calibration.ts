/*
 * Lets the user adjust the item scenes of a preset and puts the changes into the workflow before
 * it runs. Opening the editor merges saved changes into the author's rows, saving splits the edits
 * by scene again, and each scene has its own stored record. Applying looks up the record through
 * the digest of the step's template. Editor and playback both read through the same check, so a
 * record that no longer fits is ignored in both and the author's layout is used.
 */
import { isRecord, type UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { i18n } from '../../../services/i18n.ts'
import { readStored, removeStored, writeStored } from '../../../services/stored-json.ts'
import { showSuccess, showWarning } from '../../../utils/toast.ts'
import { ItemSceneConfigProtocol } from '../../control-panel/items/scenes/scene-config.ts'
import { ItemSceneEditorDialog, type SceneEditorEdit } from '../../control-panel/items/scenes/scene-editor-dialog.ts'
import type { SceneEditorItem } from '../../control-panel/items/scenes/scene-rows.ts'
import { areOverridesOf, overridesSchema } from '../../control-panel/items/scenes/scene-verdict.ts'
import type { WorkflowScript, WorkflowStep } from '../../control-panel/workflow/workflow-records.ts'
import { type ItemSceneCalibrationTarget, itemSceneCalibrationTargets } from './item-scene-targets.ts'

/** The user's changes to the layers of a scene, in the form that scenes store. */
export interface ItemOverrides extends UnknownRecord {
  readonly schema: typeof overridesSchema
  readonly sourceTemplateSha256: string
  readonly items: readonly unknown[]
}

const recordSchema = 'tvr_live_preset_item_scene_calibration_record_v1'

/** Returns null if the user has changed nothing, or if the author has changed the scene since. */
export function readItemSceneCalibration(target: ItemSceneCalibrationTarget): ItemOverrides | null {
  const stored = readStored(target.storageKey)
  // The storage key holds only a hash of the identity, so the whole identity is compared as well.
  // Two scenes whose hashes collide would otherwise get each other's changes.
  if (!isRecord(stored) || JSON.stringify(stored.identity) !== JSON.stringify(target.identity)) return null
  return isOverridesFor(target, stored.itemOverrides) ? stored.itemOverrides : null
}

function isOverridesFor({ identity }: ItemSceneCalibrationTarget, value: unknown): value is ItemOverrides {
  return isRecord(value) && areOverridesOf(identity, value)
}

/** Returns false if the storage is full. */
export function writeItemSceneCalibration(target: ItemSceneCalibrationTarget, itemOverrides: ItemOverrides): boolean {
  return writeStored(target.storageKey, { schema: recordSchema, identity: target.identity, itemOverrides })
}

/**
 * Opens the editor for the preset's item scenes. Returns false if no scene can be adjusted. Changes apply from the
 * preset's next run.
 */
export async function openItemSceneCalibration(preset: LivePresetSummary): Promise<boolean> {
  const targets = itemSceneCalibrationTargets(preset)
  const [first] = targets
  if (!first) {
    showWarning(i18n.t('livePresets.itemCalibrationUnavailable'))
    return false
  }
  return ItemSceneEditorDialog.open({
    title: i18n.t('livePresets.calibrateItems'),
    sceneName: preset.title || i18n.t('livePresets.title'),
    fileName:
      targets.length === 1 ? first.title : i18n.t('livePresets.itemCalibrationSceneCount', { count: targets.length }),
    items: targets.flatMap(rowsWithChanges),
    hint: i18n.t('livePresets.itemCalibrationHint'),
    playbackNote: i18n.t('livePresets.itemCalibrationPlaybackNote'),
    restoreLabel: i18n.t('livePresets.itemCalibrationRestore'),
    // The edits carry the target keys of the rows given above, so they must be saved with this
    // same list of targets.
    onSave: edits => save(targets, edits),
    onRestore: () => restore(targets),
  })
}

/** Returns the author's layers with the user's changes. */
function rowsWithChanges(target: ItemSceneCalibrationTarget): readonly SceneEditorItem[] {
  const changes = (readItemSceneCalibration(target)?.items ?? []).filter(isRecord)
  return target.rows.map(row => {
    // Layers are matched by binding id, not by position. A layer without a saved change keeps the
    // author's row.
    const change = changes.find(({ bindingId }) => bindingId === row.bindingId)
    if (!change) return row
    const { unpinFromModel } = change
    // Scenes store unpinFromModel, while the editor shows the opposite, so a stored true becomes
    // pinned: false. This part comes last so that it wins over the other members, and it is left
    // out if nothing valid is stored.
    return { ...row, ...change, ...(typeof unpinFromModel === 'boolean' && { pinned: !unpinFromModel }) }
  })
}

function save(
  targets: readonly ItemSceneCalibrationTarget[],
  edits: readonly SceneEditorEdit[],
): { readonly success: boolean } {
  // All scenes are written before the results are judged, so a failure in one doesn't keep the
  // others from being stored. The user is told of success only if every write worked.
  const areStored = targets.map(target => {
    // The editor returns the layers of all scenes in one list. Binding ids can repeat between
    // scenes, so the target key decides where an edit belongs.
    const items = edits.filter(({ targetKey }) => targetKey === target.targetKey).map(overrideOf)
    const { templateSha256: sourceTemplateSha256 } = target.identity
    return writeItemSceneCalibration(target, { schema: overridesSchema, sourceTemplateSha256, items })
  })
  const success = areStored.every(Boolean)
  if (success) showSuccess(i18n.t('livePresets.itemCalibrationSaved'))
  else showWarning(i18n.t('livePresets.itemCalibrationNotSaved'))
  return { success }
}

/**
 * Drops the members that only tie an edit to its row in the editor. The rest is what the scene
 * stores.
 */
function overrideOf({ index, itemKey, targetKey, ...values }: SceneEditorEdit): UnknownRecord {
  return values
}

function restore(targets: readonly ItemSceneCalibrationTarget[]): void {
  for (const { storageKey } of targets) removeStored(storageKey)
  showSuccess(i18n.t('livePresets.itemCalibrationRestored'))
}

/** Adds the user's changes to the item scenes of a workflow. */
export function applyItemSceneCalibrations(workflow: WorkflowScript, preset: LivePresetSummary): WorkflowScript {
  const targets = itemSceneCalibrationTargets(preset)
  // Without adjustable scenes the same workflow object is returned, not a copy.
  return targets.length === 0 ? workflow : { ...workflow, steps: workflow.steps.map(step => calibrated(step, targets)) }
}

function calibrated(step: WorkflowStep, targets: readonly ItemSceneCalibrationTarget[]): WorkflowStep {
  const config = ItemSceneConfigProtocol.fromStep(step)
  // A step without an item scene gives undefined here and matches nothing, since the digest of a
  // target is never empty.
  const target = targets.find(({ identity }) => identity.templateSha256 === config?.template.templateSha256)
  const itemOverrides = target ? readItemSceneCalibration(target) : null
  if (!itemOverrides) return step
  // Step and params are copied, so the workflow that was passed in stays as it was.
  return { ...step, params: { ...step.params, itemSceneConfig: { ...config, itemOverrides } } }
}
