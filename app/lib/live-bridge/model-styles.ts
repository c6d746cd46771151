import { recordOf, recordsIn, trimmedText, type UnknownRecord, valuesIn } from '../../../shared/records.ts'

/** The colour of one group of art meshes, as the page sent it. Only the members that decide about layers are read. */
type StyleGroup = UnknownRecord

/** The user's own colours, and over them the layer of workflows and live presets. */
export interface ModelStyles {
  readonly personal: readonly StyleGroup[]
  readonly preset: readonly StyleGroup[]
  /** Keys of the groups that the user has coloured since the last preset step. The user's colour is on top there. */
  readonly manualOverrideKeys: ReadonlySet<string>
  readonly revision: number
  readonly fingerprint: string
  readonly presetSteps: number
  /** Whether VTube Studio's colour overlay lights the scene. Undefined until the page has reported it. */
  readonly sceneLightingActive?: boolean
  /** The colours for the bridge child, made from both layers. Undefined until the page has sent colours. */
  readonly composed?: ComposedStyles
}

export interface ComposedStyles {
  readonly revision: number
  readonly groups: readonly StyleGroup[]
}

/** The result of a change: either new colours to send, or an answer without sending anything. */
export type StyleStep =
  | { readonly styles: ModelStyles; readonly composed: ComposedStyles; readonly forceApply: boolean }
  | { readonly styles: ModelStyles; readonly answer: UnknownRecord }

export const NO_MODEL_STYLES: ModelStyles = {
  personal: [],
  preset: [],
  manualOverrideKeys: new Set(),
  revision: -1,
  fingerprint: '',
  presetSteps: 0,
}

/** The highest `applicationOrder` that the backend accepts. It puts the user's colour above every preset step. */
const ON_TOP = 2 ** 31 - 1

export function withPersonalStyles(styles: ModelStyles, submitted: unknown): StyleStep {
  const { personalOverrideStateKeys, clearPresetLayer, forceApply, ...snapshot } = recordOf(submitted)
  const revision = wholeNumber(snapshot.revision)
  if (revision < styles.revision) {
    return { styles, answer: { success: true, accepted: false, stale: true, desiredRevision: styles.revision } }
  }
  const fingerprint = jsonText({ ...snapshot, revision })
  if (fingerprint === undefined) return refused(styles, 'Model style snapshot is not serializable')
  if (revision === styles.revision && fingerprint !== styles.fingerprint) {
    const answer = {
      success: false,
      accepted: false,
      code: 'MODEL_STYLE_REVISION_CONFLICT',
      error: 'The same model-style revision contained different state',
    }
    return { styles, answer }
  }
  const editedKeys = valuesIn(personalOverrideStateKeys)
  const accepted = { ...styles, revision, fingerprint, personal: recordsIn(JSON.parse(fingerprint).groups) }
  return clearPresetLayer === true
    ? compose({ ...accepted, preset: [], manualOverrideKeys: new Set() }, true)
    : compose(
        { ...accepted, manualOverrideKeys: styles.manualOverrideKeys.union(keysOf(editedKeys)) },
        forceApply === true || editedKeys.length > 0,
      )
}

export function withPresetStyles(styles: ModelStyles, submitted: unknown): StyleStep {
  const { groups, mode, forceApply } = recordOf(submitted)
  const copy = jsonText(valuesIn(groups))
  if (copy === undefined) return refused(styles, 'Model style layer is not serializable')
  const presetSteps = styles.presetSteps + 1
  const incoming: StyleGroup[] = recordsIn(JSON.parse(copy)).map(group => ({ ...group, applicationOrder: presetSteps }))
  const merges = textFrom(mode).toLowerCase() === 'merge_preset_layer'
  const next = {
    ...styles,
    presetSteps,
    preset: merges ? mergeGroups(styles.preset, incoming) : incoming,
    manualOverrideKeys: merges
      ? styles.manualOverrideKeys.difference(keysOf(incoming.map(group => group.stateKey)))
      : new Set<string>(),
  }
  return compose(next, forceApply === true)
}

/** Without scene lighting, all colours are sent unmixed. The layers keep their `sceneLightingMix` for later. */
export function withSceneLighting(styles: ModelStyles, sceneLightingActive: boolean, force: boolean): StyleStep {
  const next = { ...styles, sceneLightingActive }
  const skipped = (reason: string) => ({
    styles: next,
    answer: { success: true, skipped: true, reason, sceneLightingActive },
  })
  if (styles.personal.length + styles.preset.length === 0) return skipped('no_model_style_groups')
  if (sceneLightingActive === styles.sceneLightingActive && !force) return skipped('scene_lighting_state_unchanged')
  return compose(next, true)
}

function compose(styles: ModelStyles, forceApply: boolean): StyleStep {
  const mix = styles.sceneLightingActive === false ? { sceneLightingMix: 1 } : {}
  const groups: StyleGroup[] = []
  for (const layer of ['personal', 'preset'] as const) {
    for (const group of styles[layer]) {
      groups.push({ ...group, ...mix, stateKey: `${layer}:${group.stateKey || groups.length}`, layer })
    }
  }
  for (const group of styles.personal) {
    const key = textFrom(group.stateKey)
    if (!styles.manualOverrideKeys.has(key)) continue
    const onTop = { layer: 'preset', colorPolicy: 'override', applicationOrder: ON_TOP }
    groups.push({ ...group, ...mix, stateKey: `manual:${key}`, ...onTop })
  }
  const previousRevision = styles.composed?.revision ?? -1
  const composed = { revision: Math.max(previousRevision + 1, styles.revision), groups }
  return { styles: { ...styles, composed }, composed, forceApply }
}

/** Replaces groups with the same `stateKey`, and adds the others at the end. */
function mergeGroups(current: readonly StyleGroup[], incoming: readonly StyleGroup[]): StyleGroup[] {
  const merged = [...current]
  for (const group of incoming) {
    const key = textFrom(group.stateKey)
    const index = key ? merged.findLastIndex(other => textFrom(other.stateKey) === key) : -1
    if (index < 0) merged.push(group)
    else merged[index] = group
  }
  return merged
}

function refused(styles: ModelStyles, error: string): StyleStep {
  return { styles, answer: { success: false, error } }
}

function keysOf(values: readonly unknown[]): ReadonlySet<string> {
  return new Set(values.map(textFrom).filter(Boolean))
}

function textFrom(value: unknown): string {
  return trimmedText(value)
}

function wholeNumber(value: unknown): number {
  const number = Math.trunc(Number(value))
  return Number.isFinite(number) ? Math.max(0, number) : 0
}

function jsonText(value: unknown): string | undefined {
  try {
    return JSON.stringify(value)
  } catch {
    return undefined
  }
}
