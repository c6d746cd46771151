/*
 * Rebuilds untyped records field by field into workflow scripts, steps, music clips and folders,
 * filling each gap with a default instead of rejecting the record. A script is built from the
 * inside out: steps and clips first, because its tracks are worked out from both. The list
 * functions share one helper, which applies the matching single-record function to each record it
 * finds. Records without an id get a fresh one, so normalizing such a record twice gives two
 * different ids. Input objects are not modified, but nested values may be shared with the result.
 */
import { clamp } from '../../../../../shared/numbers.ts'
import {
  filledText,
  firstFilledText,
  isRecord,
  recordsIn,
  type UnknownRecord,
  valuesIn,
} from '../../../../../shared/records.ts'
import { cardKinds, moduleDefinitions } from '../tab-definitions.ts'
import { wfId, wfNow } from './ids.ts'
import { arrangement, defaultStyle, stepColor } from './step-types.ts'
import { laneIdOf, workflowNormalizeTracks } from './tracks.ts'
import { lengthOr, numberOr, presentText } from './values.ts'
import type {
  WaveformPoint,
  WorkflowAudioClip,
  WorkflowFolder,
  WorkflowMeta,
  WorkflowScript,
  WorkflowStep,
} from './workflow-records.ts'

/** Turns stored and imported records into valid workflows, even if they are incomplete or damaged. */

export const WORKFLOW_DEFAULT_NAME = '新工作流'
export const defaultFolderName = '工作流文件夹'

/**
 * Lower limit for any step's length: a stored durationMs of 10 becomes 50.
 */
const minStepMs = 50
const maxWaveformPoints = 320

export function normalizedScript(raw: UnknownRecord): WorkflowScript {
  const steps = normalizedSteps(raw.steps)
  // An audios array wins even when it is empty. Without one, the single audio member becomes a
  // list of one, and a missing audio leaves the list empty, since only records are kept.
  const audios = normalizedAudios(Array.isArray(raw.audios) ? raw.audios : [raw.audio])
  // The audio member below is the same object as audios[0], not a copy, so a change to one shows
  // in the other.
  return {
    id: filledText(raw.id) || wfId('wf'),
    name: nameOr(raw.name, WORKFLOW_DEFAULT_NAME),
    steps,
    tracks: workflowNormalizeTracks({ steps, audios, tracks: raw.tracks }),
    playheadMs: lengthOr(raw.playheadMs),
    createdAt: timeOf(raw.createdAt),
    updatedAt: timeOf(raw.updatedAt),
    tags: valuesIn(raw.tags),
    notes: filledText(raw.notes),
    audios,
    audio: audios[0] ?? null,
    manifest: isRecord(raw.manifest) ? { ...raw.manifest } : { schema: 'cp_bundle', resources: [], missing: [] },
    meta: copyOf(raw.meta) as WorkflowMeta,
  }
}

export function normalizedScripts(raw: unknown): WorkflowScript[] {
  return normalizedList(raw, normalizedScript)
}

export function normalizedSteps(raw: unknown): WorkflowStep[] {
  return normalizedList(raw, normalizedStep)
}

export function normalizedAudios(raw: unknown): WorkflowAudioClip[] {
  return normalizedList(raw, normalizedAudio)
}

export function normalizedFolders(raw: unknown): WorkflowFolder[] {
  return normalizedList(raw, normalizedFolder)
}

/**
 * The target, ref and resource members stand in for each other, each field trying its own name
 * first. A record with only refId 'a' thus gets 'a' as both targetId and resourceId. A step is
 * disabled only by an explicit false, and any triggerMode other than 'manual' becomes 'auto'.
 */
export function normalizedStep(raw: UnknownRecord): WorkflowStep {
  const type = filledText(raw.type, raw.targetType) || 'wait'
  const { targetId, refId, resourceId, targetName, refName, resourceName } = raw
  return {
    id: filledText(raw.id) || wfId('step'),
    type,
    moduleId: filledText(raw.moduleId) || (moduleByType.get(type) ?? ''),
    moduleLabel: filledText(raw.moduleLabel),
    targetType: filledText(raw.targetType) || type,
    targetId: presentText(targetId, refId, resourceId),
    targetName: presentText(targetName, refName, resourceName) ?? '',
    displayName: presentText(raw.displayName, targetName, resourceName) ?? '',
    resourceId: presentText(resourceId, targetId, refId),
    resourceName: presentText(resourceName, targetName, refName) ?? '',
    waitDuration: numberOr(raw.waitDuration, 0),
    delay: numberOr(raw.delay, 0),
    transition: numberOr(raw.transition, 0),
    startMs: lengthOr(raw.startMs),
    durationMs: Math.max(minStepMs, numberOr(raw.durationMs, earlierDurationMs(raw))),
    laneId: laneIdOf(raw.laneId),
    triggerMode: raw.triggerMode === 'manual' ? 'manual' : 'auto',
    enabled: raw.enabled !== false,
    requireReload: Boolean(raw.requireReload),
    reloadReason: filledText(raw.reloadReason),
    preDelayMs: lengthOr(raw.preDelayMs),
    postDelayMs: lengthOr(raw.postDelayMs),
    retriggerAtEnd: Boolean(raw.retriggerAtEnd),
    loopTrigger: Boolean(raw.loopTrigger),
    executionPolicy: filledText(raw.executionPolicy),
    params: copyOf(raw.params),
    meta: copyOf(raw.meta),
    uiColor: stepColor(raw.uiColor),
    uiIcon: filledText(raw.uiIcon) || defaultStyle.icon,
  }
}

/** The tab for each type of step. A step without a tab would do nothing, and still count as played. */
const moduleByType: ReadonlyMap<string, string> = new Map<string, string>([
  ...Object.values(moduleDefinitions).map(({ itemType, tabId }) => [itemType, tabId] as const),
  ...Object.values(cardKinds).map(({ folderType, tabId }) => [folderType, tabId] as const),
  ['itemScene', 'items'],
  ['physicsWind', 'backgrounds'],
  ['co_light', 'postfx'],
  ['wait', arrangement.id],
  ['manual', arrangement.id],
])

/** Returns the length in milliseconds of a step from an earlier version, which stored only a wait. */
function earlierDurationMs({ waitDuration, delay }: UnknownRecord): number {
  // The stored values are seconds. A wait of 2 gives 2000 ms, a wait of 0 falls through to the
  // delay, and a wait of 0.1 gives 100, which is raised to 300. With neither, 0.3 s gives 300.
  return Math.max(300, 1000 * numberOr(waitDuration || delay || 0.3, 0.3))
}

/** Returns a valid music clip. Unknown members stay. Music that is embedded in the clip is kept only once. */
export function normalizedAudio({ dataUrl, ...raw }: UnknownRecord): WorkflowAudioClip {
  const url = filledText(raw.url, dataUrl)
  // The raw members are spread first so that the checked values below replace them. A dataUrl
  // survives only if it differs from url; when it was the sole address, it has already become url.
  return {
    ...raw,
    ...(dataUrl && dataUrl !== url ? { dataUrl } : {}),
    id: filledText(raw.id) || wfId('audio'),
    name: filledText(raw.name) || 'audio',
    path: filledText(raw.path),
    url,
    size: lengthOr(raw.size),
    durationMs: lengthOr(raw.durationMs),
    trimStartMs: lengthOr(raw.trimStartMs),
    trimEndMs: lengthOr(raw.trimEndMs),
    startMs: lengthOr(raw.startMs),
    waveform: Array.isArray(raw.waveform) ? raw.waveform.slice(0, maxWaveformPoints).map(waveformPoint) : [],
    missing: Boolean(raw.missing),
    blobUrl: Boolean(raw.blobUrl),
    laneId: laneIdOf(raw.laneId),
  }
}

/** Returns a valid point of a waveform. Earlier versions stored plain numbers. */
function waveformPoint(point: unknown): WaveformPoint {
  if (!isRecord(point)) {
    const amp = clamp(numberOr(point, 0), 0, 1)
    // One amplitude is mirrored around zero: 0.4 gives pos 0.4 and neg -0.4, while 1.7 is first
    // cut to 1.
    return { pos: amp, neg: -amp, amp }
  }
  return {
    pos: clamp(numberOr(point.pos, 0), 0, 1),
    neg: clamp(numberOr(point.neg, 0), -1, 0),
    amp: clamp(numberOr(point.amp, 0), 0, 1),
  }
}

export function normalizedFolder(raw: UnknownRecord): WorkflowFolder {
  // Takes the first of the two that is an array, so children counts only when scriptIds is none,
  // not when scriptIds is empty. Ids without text are dropped below; duplicates stay.
  const members = [raw.scriptIds, raw.children].find(Array.isArray) ?? []
  return {
    id: filledText(raw.id) || wfId('wf_folder'),
    name: nameOr(raw.name, defaultFolderName),
    collapsed: raw.collapsed !== false,
    scriptIds: members.map(id => presentText(id) ?? '').filter(Boolean),
    createdAt: timeOf(raw.createdAt),
    updatedAt: timeOf(raw.updatedAt),
  }
}

export function nameOr(value: unknown, otherwise: string): string {
  return firstFilledText(value) || otherwise
}

/** Normalizes a list. Entries that are no records are left out. */
function normalizedList<Item>(raw: unknown, normalized: (item: UnknownRecord) => Item): Item[] {
  // Array map also passes the index, so a normalizer given an optional second parameter would
  // receive it there.
  return recordsIn(raw).map(normalized)
}

/**
 * Zero counts as missing and becomes the current time.
 */
function timeOf(value: unknown): number {
  return numberOr(value, 0) || wfNow()
}

/**
 * The copy is one level deep: nested objects still belong to the input as well.
 */
function copyOf(value: unknown): UnknownRecord {
  return isRecord(value) ? { ...value } : {}
}
