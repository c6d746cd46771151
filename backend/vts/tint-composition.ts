import { clamp } from '../../shared/numbers.ts'
import { isRecord, textOf } from '../../shared/records.ts'
import type { ArtMeshGroup, DataOf } from './requests.ts'

/** Names that model authors give to their groups of art meshes, so that one setting fits every model. */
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

/** One wanted colour, as the launcher composed it from the user's styles and the presets over them. */
export interface StyleGroup {
  readonly target: { readonly standardKey: string } | { readonly groupID: string }
  /** Empty for any model. */
  readonly modelID: string
  readonly name: string
  /** Null leaves the colour of a weaker group as it is, and changes only how it mixes with the light. */
  readonly color: Omit<Tint, 'mix'> | null
  readonly mix: number
  /** Compared from the first number on; the higher group wins the art meshes that both have. */
  readonly strength: readonly number[]
  /** A colour of the user's own once more, over those of presets. Where there are none, its first place counts. */
  readonly isRepeated: boolean
}

/** Each part from 0 to 255; `mix` 1 lets the colour win over the scene's lighting, 0 the lighting over the colour. */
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

/** Null when it is no snapshot. What is malformed inside is left out, so that the other colours still show. */
export function styleGroupsOf(snapshot: unknown): StyleGroup[] | null {
  if (!isRecord(snapshot) || !Array.isArray(snapshot.groups)) return null
  return snapshot.groups.map(styleGroupOf).filter(group => group !== null)
}

export interface Composition {
  readonly tints: ReadonlyMap<string, Tint>
  /** Wanted for this model, but not in it. */
  readonly missing: readonly string[]
  /** How many of the wanted groups are meant for this model. */
  readonly concerned: number
}

/** The strongest group with a colour of its own decides how an art mesh looks, the strongest of all how it mixes. */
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
 * What must be sent to come from the colours sent before to the wanted ones: one request for each colour. `forced`
 * sends the wanted ones again that have not changed.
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

/** White shows the model's own colours. With a mix of 1 it would still shut the scene's lighting out. */
export const noTint: Tint = { r: 255, g: 255, b: 255, a: 255, mix: 0 }

/** Unlike any colour that can be wanted. */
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
