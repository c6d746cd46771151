/*
 * Estimates from a preset and a workflow whether a show will start slowly, and warns the user if
 * so. `analyze` gathers file sizes and signs of lighting from both inputs, without side effects.
 * `show` picks a text from that result and ties the toast to one turn of the stage. The toast
 * opens after a delay and is closed once that turn plays or is aborted, whichever the stage
 * reports first. A size counts only if it is a positive, finite number, so absent or odd data adds
 * nothing.
 */
import { firstFilledText, isRecord, recordOf, recordsIn, type UnknownRecord } from '../../../../../shared/records.ts'
import { i18n } from '../../../services/i18n.ts'
import { Turn } from '../../../stage/show.ts'
import { stage } from '../../../stage/stage.ts'
import { openToast } from '../../../utils/toast.ts'

export interface LoadAnalysis {
  readonly totalBytes: number
  readonly hasLargeAssets: boolean
  /** VTube Studio can stop answering for seconds while its lighting changes. */
  readonly hasColorOverlay: boolean
  readonly shouldWarn: boolean
}

const megabyte = 1024 ** 2

const texts = {
  both: 'livePresets.slowLoadLargeAndColorOverlay',
  largeAssets: 'livePresets.slowLoadLargeAssets',
  colorOverlay: 'livePresets.slowLoadColorOverlay',
} as const

/** Warns the user that a preset or workflow will take long to start. Workflows pass no preset. */
export const LivePresetLoadNotice = {
  LARGE_ASSET_BYTES: 10 * megabyte,

  analyze(workflow: unknown, preset: UnknownRecord): LoadAnalysis {
    const dependencies = recordsIn(preset.dependencyAssets)
    // Packages list the same files in both places, so don't add the sizes up
    const totalBytes = Math.max(bytesOfDependencies(dependencies), bytesOfManifests(workflow))
    // The limit itself counts as large: exactly 10,485,760 bytes already lead to a warning.
    const hasLargeAssets = totalBytes >= LivePresetLoadNotice.LARGE_ASSET_BYTES
    // A step that is switched off doesn't count, but a lighting entry among the preset's
    // dependencies or resource configs does, whatever the steps say.
    const hasColorOverlay =
      recordsIn(recordOf(workflow).steps).some(isLightingStep) ||
      [...dependencies, ...recordsIn(preset.resourceConfigs)].some(({ domain }) => isLighting(domain))
    return { totalBytes, hasLargeAssets, hasColorOverlay, shouldWarn: hasLargeAssets || hasColorOverlay }
  },

  /** Returns true if the show of this turn will load slowly. The warning stays until it plays or has ended. */
  show(workflow: unknown, preset: UnknownRecord, turn = new Turn()): boolean {
    const { totalBytes, hasLargeAssets, hasColorOverlay, shouldWarn } = LivePresetLoadNotice.analyze(workflow, preset)
    if (!shouldWarn) return false
    // No decimals from 100 megabytes on: 157,286,400 bytes give "150", while 31,457,280 bytes give
    // "30.0".
    const size = (totalBytes / megabyte).toFixed(totalBytes >= 100 * megabyte ? 0 : 1)
    const key = hasLargeAssets && hasColorOverlay ? 'both' : hasLargeAssets ? 'largeAssets' : 'colorOverlay'
    warnWhileLoading(i18n.t(texts[key], { size }), turn)
    // True means that slow loading is expected. The toast comes later, or not at all if the show
    // plays before the delay is over.
    return true
  },
}

/** Milliseconds of loading after which the warning appears. In a shorter time nobody could read it. */
const warningDelayMs = 1000

function warnWhileLoading(message: string, turn: Turn): void {
  // Does nothing until the toast is open, so the watcher can call it at any time.
  let close = () => {}
  const timer = setTimeout(() => {
    close = openToast(message, 'warning', 30_000)
  }, warningDelayMs)
  const stopWatching = stage.watch(() => {
    // Compares turns, so that another show that is playing doesn't take this warning away.
    const isPlaying = stage.show?.turn === turn && stage.show.isPlaying
    if (!isPlaying && !turn.signal.aborted) return
    // Without this, a show that begins within the delay would still get its toast, with no watcher
    // left to close it.
    clearTimeout(timer)
    close()
    stopWatching()
  })
}

/**
 * A step without `enabled` counts as switched on.
 */
function isLightingStep({ enabled, type, moduleId }: UnknownRecord): boolean {
  return enabled !== false && (firstFilledText(type).toLowerCase() === 'co_light' || isLighting(moduleId))
}

function isLighting(domain: unknown): boolean {
  return firstFilledText(domain).toLowerCase() === 'coloroverlay'
}

function bytesOfDependencies(dependencies: readonly UnknownRecord[]): number {
  const sizes = new Map<unknown, number>()
  for (const dependency of dependencies) {
    // Entries without a name get the current map size as key. It grows with each insertion, so two
    // nameless entries don't replace each other. Of entries with the same key, the first one
    // counts.
    const key = dependency.assetId || dependency.payloadPath || dependency.title || sizes.size
    if (!sizes.has(key)) sizes.set(key, Math.max(sizeOf(dependency), sizeOf(recordOf(dependency.assetRegistry))))
  }
  return sumOf(sizes)
}

function sizeOf({ payloadBytes, sizeBytes, totalBytes, payload, configData, contentManifest }: UnknownRecord): number {
  const { size, bytes } = recordOf(payload)
  const manifests = [recordOf(configData).contentManifest, contentManifest].map(
    manifest => recordOf(manifest).totalBytes,
  )
  // The fields can tell the size of the same content, so the largest is taken and not the sum.
  return Math.max(...[payloadBytes, sizeBytes, totalBytes, size, bytes, ...manifests].map(asSize))
}

/**
 * Accepts numeric strings: "2048" gives 2048. Text that is no number, negative values, null and
 * objects give 0.
 */
function asSize(value: unknown): number {
  const size = typeof value === 'number' || typeof value === 'string' ? Number(value) : 0
  return Number.isFinite(size) && size > 0 ? size : 0
}

/** Adds up the sizes of all file lists in the workflow. Counts the same content once. */
function bytesOfManifests(workflow: unknown): number {
  const sizes = new Map<string, number>()
  // Keeps the walk finite if objects refer to each other, and visits shared objects once.
  const seen = new Set<object>()
  const unvisited: unknown[] = [workflow]
  while (unvisited.length > 0) {
    const value = unvisited.pop()
    if (typeof value !== 'object' || value === null || seen.has(value)) continue
    seen.add(value)
    unvisited.push(...Object.values(value))
    const { contentManifest: manifest, contentSha256 }: UnknownRecord = { ...value }
    // Two steps with an 80 megabyte manifest of the same identity give 80, not 160, since the
    // second replaces the first.
    if (isRecord(manifest)) sizes.set(identityOf(manifest, contentSha256), asSize(manifest.totalBytes))
  }
  return sumOf(sizes)
}

/**
 * Prefers the hash beside the manifest, then the manifest's own, then its file list. An empty list
 * gives an empty text, so the entry and the total size decide last.
 */
function identityOf(manifest: UnknownRecord, contentSha256: unknown): string {
  const { files, entry, totalBytes } = manifest
  const listed = recordsIn(files).map(({ relativePath, sha256, size }) => `${relativePath}:${sha256}:${size}`)
  return (
    firstFilledText(contentSha256, manifest.contentSha256, listed.join('|')) ||
    `${firstFilledText(entry)}:${totalBytes}`
  )
}

function sumOf(sizes: ReadonlyMap<unknown, number>): number {
  return [...sizes.values()].reduce((sum, size) => sum + size, 0)
}
