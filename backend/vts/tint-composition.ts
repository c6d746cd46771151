import { clamp } from '../../shared/numbers.ts'
import { isRecord, textOf } from '../../shared/records.ts'
import type { ArtMeshGroup, DataOf } from './requests.ts'

/** Names that model authors give to their groups of art meshes, so that one colour setting works with every model. */
export const standardGroups = [
  { key: 'hair.all', name: 'TVR_HAIR' },
  { key: 'hair.bangs', name: 'TVR_HAIR_BANGS' },
  { key: 'hair.front', name: 'TVR_HAIR_FRONT' },
  { key: 'hair.back', name: 'TVR_HAIR_BACK' },
  { key: 'hair.side.left', name: 'TVR_HAIR_SIDE_LEFT' },
  { key: 'hair.side.right', name: 'TVR_HAIR_SIDE_RIGHT' },
  { key: 'eyes.all', name: 'TVR_EYES' },
  { key: 'eye.left', name: 'TVR_EYE_LEFT' },
  { key: 'eye.right', name: 'TVR_EYE_RIGHT' },
  { key: 'eyes.highlights', name: 'TVR_EYE_HIGHLIGHTS' },
  { key: 'eye.highlight.left', name: 'TVR_EYE_HIGHLIGHT_LEFT' },
  { key: 'eye.highlight.right', name: 'TVR_EYE_HIGHLIGHT_RIGHT' },
  { key: 'outfit.top', name: 'TVR_OUTFIT_TOP' },
  { key: 'outfit.bottom', name: 'TVR_OUTFIT_BOTTOM' },
] as const

export function standardKeyOf(groupName: string): string {
  return standardGroups.find(({ name }) => name === groupName.trim())?.key ?? ''
}

/** A colour that the launcher wants for a group of art meshes, from the user's own styles or from a preset. */
export interface StyleGroup {
  readonly target: { readonly standardKey: string } | { readonly groupID: string }
  /** The model that the colour is for; empty for any model. */
  readonly modelID: string
  readonly name: string
  /** Null to keep the colour of a weaker group and only change its `mix`. */
  readonly color: Omit<Tint, 'mix'> | null
  readonly mix: number
  /** Decides which group colours an art mesh that several groups share. Strengths are compared number by number. */
  readonly strength: readonly number[]
  /**
   * True for a copy of the user's own colour that is meant to win over presets. Ignored for art meshes that no preset
   * colours.
   */
  readonly isRepeated: boolean
}

/**
 * Colours go from 0 to 255. With `mix` 1 the colour wins over the scene's lighting, with 0 the lighting over the
 * colour.
 */
export interface Tint {
  readonly r: number
  readonly g: number
  readonly b: number
  readonly a: number
  readonly mix: number
}

export interface StyledModel {
  readonly modelID: string
  readonly modelName: string
  readonly groups: readonly ArtMeshGroup[]
  readonly artMeshNames: ReadonlySet<string>
}

/** Reads the colours from a snapshot; null when it isn't one. Skips malformed groups, so that the others still work. */
export function styleGroupsOf(snapshot: unknown): StyleGroup[] | null {
  if (!isRecord(snapshot) || !Array.isArray(snapshot.groups)) return null
  return snapshot.groups.map(styleGroupOf).filter(group => group !== null)
}

export interface Composition {
  readonly tints: ReadonlyMap<string, Tint>
  /** Groups that are wanted for this model but missing in it. */
  readonly missing: readonly string[]
  /** How many of the wanted groups are meant for this model. */
  readonly concerned: number
}

/**
 * Computes the tint of each art mesh: the colour comes from the strongest group that has one, `mix` from the strongest
 * of all.
 */
export function composeTints(groups: readonly StyleGroup[], model: StyledModel): Composition {
  const concerned = groups.filter(({ modelID }) => modelID === '' || modelID === model.modelID)
  const presets = concerned.filter(({ strength: [isPreset], isRepeated }) => isPreset === 1 && !isRepeated)
  const underPresets = new Set(presets.flatMap(group => artMeshesOf(group, model)))
  const tints = new Map<string, Tint>()
  const missing: string[] = []
  for (const group of concerned.toSorted(byStrength)) {
    const { name, color, mix, isRepeated } = group
    const artMeshes = artMeshesOf(group, model)
    if (artMeshes.length === 0) missing.push(name)
    for (const artMesh of artMeshes) {
      if (isRepeated && !underPresets.has(artMesh)) continue
      tints.set(artMesh, { ...(color ?? tints.get(artMesh) ?? noTint), mix })
    }
  }
  return { tints, missing, concerned: concerned.length }
}

/**
 * Returns the tints to send, each with its art meshes, so that VTube Studio gets from `sent` to `wanted`. `forced`
 * includes unchanged tints.
 */
export function tintChanges(
  wanted: ReadonlyMap<string, Tint>,
  sent: ReadonlyMap<string, Tint>,
  forced: boolean,
): ReadonlyMap<Tint, readonly string[]> {
  const changed = [...wanted].filter(([name, tint]) => forced || keyOf(tint) !== keyOf(sent.get(name)))
  const left = [...sent].filter(([name, tint]) => !wanted.has(name) && keyOf(tint) !== keyOf(noTint))
  const changes = [...changed, ...left.map(([name]) => [name, noTint] as const)]
  const byColour = Map.groupBy(changes, ([, tint]) => keyOf(tint))
  return new Map([...byColour.values()].map(entries => [entries[0]?.[1] ?? noTint, entries.map(([name]) => name)]))
}

export function tintRequest({ r, g, b, a, mix }: Tint, nameExact: readonly string[]): DataOf<'ColorTintRequest'> {
  return {
    colorTint: { colorR: r, colorG: g, colorB: b, colorA: a, mixWithSceneLightingColor: mix },
    artMeshMatcher: { tintAll: false, nameExact: [...nameExact] },
  }
}

/** White shows the model's own colours. `mix` must be 0, since 1 would switch off the scene's lighting. */
export const noTint: Tint = { r: 255, g: 255, b: 255, a: 255, mix: 0 }

/** Marks art meshes whose colour is unknown. Differs from every tint that can be wanted. */
export const unknownTint: Tint = { r: -1, g: -1, b: -1, a: -1, mix: 0 }

function artMeshesOf({ target }: StyleGroup, model: StyledModel): string[] {
  const groups = model.groups.filter(({ groupID, groupName }) =>
    'groupID' in target ? groupID === target.groupID : standardKeyOf(groupName) === target.standardKey,
  )
  return groups.flatMap(({ artMeshNames }) => artMeshNames).filter(name => model.artMeshNames.has(name))
}

function byStrength(one: StyleGroup, other: StyleGroup): number {
  const index = one.strength.findIndex((value, position) => value !== other.strength[position])
  return index < 0 ? 0 : (one.strength[index] ?? 0) - (other.strength[index] ?? 0)
}

function keyOf(tint: Tint | undefined): string {
  return tint ? [tint.r, tint.g, tint.b, tint.a, tint.mix].join() : ''
}

function styleGroupOf(group: unknown): StyleGroup | null {
  if (!isRecord(group) || !isRecord(group.selector)) return null
  const { kind, standardKey, groupID, groupName, modelID } = group.selector
  const target = kind === 'standard' ? { standardKey: textOf(standardKey) } : { groupID: textOf(groupID) }
  if (Object.values(target)[0] === '') return null
  const isPreset = group.layer === 'preset' ? 1 : 0
  return {
    target,
    modelID: textOf(modelID),
    name: textOf(groupName) || Object.values(target)[0] || '',
    color: group.colorPolicy === 'inherit' ? null : colorOf(group.color),
    mix: within(group.sceneLightingMix, 0, 1, 1),
    strength: [isPreset, ...[group.applicationOrder, group.updatedAt, group.priority].map(value => Number(value) || 0)],
    isRepeated: textOf(group.stateKey).startsWith('manual:'),
  }
}

function colorOf(color: unknown): StyleGroup['color'] {
  if (!isRecord(color)) return null
  const part = (value: unknown) => Math.round(within(value, 0, 255, 255))
  return { r: part(color.r), g: part(color.g), b: part(color.b), a: part(color.a) }
}

function within(value: unknown, low: number, high: number, otherwise: number): number {
  return typeof value === 'number' && Number.isFinite(value) ? clamp(value, low, high) : otherwise
}
