/*
 * Builds the request for the exporter from a short description of a package. The presets' assets
 * are collected once, then described twice: for the export, with their source on disk, and for the
 * manifest, with their place in the package. Workflows and presets refer to assets by id. Paths
 * come from shared helpers, so the different parts of the request agree.
 */
import path from 'node:path'
import type { UnknownRecord } from '../../../shared/records.ts'

/** Description of a package, from which `requestFor` makes an export request. */
export interface PackageDraft {
  readonly packageId: string
  readonly version: string
  readonly title: string
  readonly presets: readonly PresetDraft[]
}

export interface PresetDraft {
  readonly id: string
  readonly title: string
  readonly folderName: string
  readonly note: string
  readonly steps: readonly StepDraft[]
  /** Music that starts with the preset. */
  readonly music: AssetDraft
  /** More files that no step refers to. */
  readonly further?: readonly AssetDraft[]
}

export interface StepDraft {
  /**
   * `presetRecord` looks for `backgrounds` to find a cover and for `cameras` to announce that a
   * camera has to be bound.
   */
  readonly moduleId: string
  readonly type: string
  /** Id of the resource in the author's control panel. */
  readonly targetId: string
  /**
   * Steps that use the same resource should share one object, since `requestFor` drops repeats by
   * identity and not by id.
   */
  readonly asset: AssetDraft
  /** Start time in seconds. */
  readonly from: number
  readonly params?: UnknownRecord
}

export interface AssetDraft {
  readonly assetId: string
  /**
   * Names the folder in the package unless `payloadPath` is given. Assets in `backgrounds` also
   * serve as their own cover.
   */
  readonly domain: string
  readonly title: string
  /** Path of a file or folder. Settings have only `configData`. */
  readonly file?: string
  readonly encrypted?: boolean
  readonly configData?: UnknownRecord
  /** Path in the package, with extension. By default made from the file's name. */
  readonly payloadPath?: string
}

/** Returns the request for the launcher's exporter. */
export function requestFor(draft: PackageDraft, vtsRoot: string, outputPath: string): UnknownRecord {
  const { packageId, version, title, presets } = draft
  // The set keeps the first place of each object: steps, music and further files, preset by
  // preset.
  const assets = [...new Set(presets.flatMap(assetsOf))]
  const records = assets.map(assetRecord)
  return {
    outputPath,
    assets: assets.map(asset => exportRecord(asset, vtsRoot)),
    workflows: presets.map(preset => ({
      workflowPath: workflowPathOf(preset),
      workflow: workflowOf(preset, packageId),
    })),
    manifest: {
      schema: 'official_live_preset_package',
      schemaVersion: 1,
      packageId,
      version,
      title,
      publisher: { publisherId: 'official', name: 'Tavrin', type: 'official' },
      assets: records,
      assetRegistry: records.map(record => ({ packageId, ...record, installStatus: 'cached' })),
      resourceConfigs: [],
      livePresets: presets.map((preset, index) => presetRecord(preset, index)),
    },
  }
}

function assetsOf({ steps, music, further = [] }: PresetDraft): readonly AssetDraft[] {
  return [...steps.map(({ asset }) => asset), music, ...further]
}

function presetRecord(preset: PresetDraft, displayOrder: number): UnknownRecord {
  // The first background step provides the cover and the preview. Without one the preview stays
  // empty.
  const background = preset.steps.find(({ moduleId }) => moduleId === 'backgrounds')?.asset
  const cameras = preset.steps.filter(({ moduleId }) => moduleId === 'cameras')
  return {
    livePresetId: preset.id,
    folderName: preset.folderName,
    folderOrder: 0,
    displayOrder,
    type: 'workflow_live_preset',
    title: preset.title,
    authorNote: preset.note,
    hasModelSpecificEffects: false,
    cover: { mode: 'auto', assetId: background?.assetId, fallback: 'emoji' },
    preview: background ? { image: payloadPathOf(background) } : {},
    dependencies: [...new Set(assetsOf(preset).map(({ assetId }) => assetId))],
    workflowPath: workflowPathOf(preset),
    resourceConfigs: [],
    compatibility: { requiresModelSpecificCameraBinding: cameras.length > 0, requiresExpressionRebind: false },
    notes: [],
  }
}

/**
 * Used for the exported workflow and for the manifest, so that a preset points to the file that is
 * written.
 */
function workflowPathOf({ id }: PresetDraft): string {
  return `payload/workflows/${id}.workflow.json`
}

function workflowOf({ id, title, steps, music }: PresetDraft, packageId: string): UnknownRecord {
  // Repeated in the metadata of the workflow, its steps and its music, to tell which package and
  // preset they belong to.
  const origin = { source: 'official_package', packageId, livePresetId: id }
  const audio = { id: `${id}_music`, name: music.title, path: '', url: '', startMs: 0, laneId: 'audio', meta: {} }
  // Path and address stay empty; the asset id in the metadata identifies the music.
  const clip = { ...audio, meta: { ...origin, assetId: music.assetId, runtimeProtection: 'plain' } }
  // Seconds become milliseconds, so a start at 2.5 gives 2500. Step ids contain the position, so
  // reordering the steps changes them.
  return {
    id,
    name: title,
    steps: steps.map((step, index) => ({
      id: `${id}_step_${index}`,
      type: step.type,
      moduleId: step.moduleId,
      targetType: step.type,
      targetId: step.targetId,
      targetName: step.asset.title,
      displayName: step.asset.title,
      startMs: step.from * 1000,
      durationMs: 1500,
      triggerMode: 'auto',
      enabled: true,
      params: step.params ?? {},
      meta: { ...origin, assetId: step.asset.assetId },
    })),
    audios: [clip],
    audio: clip,
    meta: origin,
  }
}

function assetRecord(asset: AssetDraft): UnknownRecord {
  // Null keeps `configData` in the JSON, where an undefined value would be left out.
  const { assetId, domain, title, encrypted = false, configData = null } = asset
  // Hides the `path` module within this function.
  const path = payloadPathOf(asset)
  const isBackground = domain === 'backgrounds'
  return {
    assetId,
    domain,
    title,
    storage: 'managed-cache',
    runtimeProtection: encrypted ? 'encrypted-vfs' : 'plain',
    protection: encrypted
      ? { mode: 'encrypted_payload', runtime: 'vfs' }
      : { mode: 'plain', runtime: 'direct', decryptPolicy: 'none' },
    payload: { path, originalName: fileNameOf(asset), encrypted, sha256: '' },
    payloadPath: path,
    sha256: '',
    cover: isBackground ? { mode: 'self', path } : {},
    preview: isBackground ? { image: path } : {},
    configData,
  }
}

function exportRecord(asset: AssetDraft, vtsRoot: string): UnknownRecord {
  const { assetId, domain, title, file = '', configData } = asset
  // Without a file the exporter has nothing to copy, so it may make the payload from `data`.
  const isGenerated = file === ''
  return {
    assetId,
    id: assetId,
    domain,
    name: title,
    fileName: fileNameOf(asset),
    sourcePath: file,
    vtsRoot,
    data: configData,
    allowGeneratedPayload: isGenerated,
  }
}

/**
 * A given path wins. Otherwise `/art/room.png` in the domain `backgrounds` becomes
 * `payload/backgrounds/room.png`, so files with equal names in one domain need a `payloadPath` to
 * stay apart.
 */
function payloadPathOf(asset: AssetDraft): string {
  return asset.payloadPath ?? `payload/${asset.domain}/${fileNameOf(asset)}`
}

/**
 * Keeps the last part of the path, also for a folder. Settings without a file are named after
 * their id.
 */
function fileNameOf({ assetId, file }: AssetDraft): string {
  return file ? path.basename(file) : `${assetId}.json`
}
