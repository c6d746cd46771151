/*
 * Answers two plugin requests about the art meshes of the loaded model: one lists names, tags and
 * groups, the other colours the art meshes that a matcher selects. Tints live in the model's
 * `tints`, keyed by art mesh id, so a later request replaces an earlier tint whichever session set
 * it. Each tint carries its session, which lets the tints of one connection be removed while the
 * others stay.
 */
import type { UnknownRecord } from '../../shared/records.ts'
import type { LoadedModel, Models } from './models.ts'
import {
  ApiError,
  flagIn,
  isBetween,
  numberIn,
  numbersIn,
  type RequestTable,
  recordIn,
  type Session,
  textsIn,
  wholeNumberIn,
} from './request.ts'
import type { Settings } from './settings.ts'

export interface Tint {
  readonly color: Color
  readonly mixWithSceneLightingColor: number
  readonly session: Session
}

interface Color {
  readonly r: number
  readonly g: number
  readonly b: number
  readonly a: number
}

export function tintRequests(models: Models, settings: Settings): RequestTable {
  return {
    ArtMeshListRequest: () => describeArtMeshes(models.current, settings.beta),

    ColorTintRequest(data, session) {
      const model = models.current
      if (!model) throw new ApiError(250, 'No model is loaded.')
      if (!data.colorTint || !data.artMeshMatcher) throw new ApiError(251, 'The colour or the matcher is missing.')
      // Colour and matcher are both read before the loop, so a request that throws here leaves all
      // tints as they were.
      const tint = { ...colorIn(recordIn(data, 'colorTint')), session }
      const matched = matchingArtMeshes(model, recordIn(data, 'artMeshMatcher'), settings.beta)
      for (const id of matched) {
        // White with a mix of 0 removes the tint, even one that another session has set.
        if (isNone(tint)) model.tints.delete(id)
        else model.tints.set(id, tint)
      }
      // Counts matched art meshes, including those whose tint was just removed or that had none.
      return { matchedArtMeshes: matched.length }
    },
  }
}

/** Removes the tints of a plugin when its connection ends. */
export function clearTintsOf(session: Session, model: LoadedModel | null): void {
  // Without a model the loop runs over an empty list.
  for (const [id, tint] of model?.tints ?? []) {
    if (tint.session === session) model?.tints.delete(id)
  }
}

function colorIn(data: UnknownRecord): Omit<Tint, 'session'> {
  const parts = ['colorR', 'colorG', 'colorB', 'colorA'].map(name => {
    // A missing part becomes -1, which fails the range check below, so missing and out-of-range
    // parts give the same error 252.
    const part = data[name] === undefined ? -1 : wholeNumberIn(data, name)
    if (!isBetween(part, 0, 255)) throw new ApiError(252, `${name} is missing or outside 0 to 255.`)
    return part
  })
  const [r = 0, g = 0, b = 0, a = 0] = parts
  // A missing mix counts as 1, so 255, 255, 255, 255 without this member is stored as a tint;
  // removing one takes an explicit 0.
  const mix = data.mixWithSceneLightingColor === undefined ? 1 : numberIn(data, 'mixWithSceneLightingColor')
  if (!isBetween(mix, 0, 1)) throw new ApiError(252, 'mixWithSceneLightingColor is outside 0 to 1.')
  return { color: { r, g, b, a }, mixWithSceneLightingColor: mix }
}

/** True for white that doesn't change the scene lighting, which counts as no tint. */
function isNone({ color, mixWithSceneLightingColor }: Tint): boolean {
  return Object.values(color).every(part => part === 255) && mixWithSceneLightingColor === 0
}

function matchingArtMeshes(model: LoadedModel, matcher: UnknownRecord, groupsKnown: boolean): string[] {
  const wanted = (member: string) => textsIn(matcher, member).map(text => text.toLowerCase())
  const [nameExact, nameContains] = [wanted('nameExact'), wanted('nameContains')]
  const [tagExact, tagContains] = [wanted('tagExact'), wanted('tagContains')]
  const numbers = numbersIn(matcher, 'artMeshNumber')
  const groups = groupsKnown ? wanted('artMeshGroupIDExact') : []
  // Group ids are compared without regard to case, but the entries of a group must equal the art
  // mesh id exactly.
  const inGroups = model.file.ArtMeshDetails.ModelArtMeshGroups.filter(group => groups.includes(group.ID.toLowerCase()))
  const all = flagIn(matcher, 'tintAll')

  // One criterion is enough. The filter yields an art mesh once even if several apply, and
  // `artMeshNumber` counts positions from 0 in the model's own order.
  const matched = model.live2d.artMeshes.filter((artMesh, index) => {
    const name = artMesh.id.toLowerCase()
    const tags = artMesh.tags.map(tag => tag.toLowerCase())
    return (
      all ||
      numbers.includes(index) ||
      nameExact.includes(name) ||
      nameContains.some(part => name.includes(part)) ||
      tags.some(tag => tagExact.includes(tag) || tagContains.some(part => tag.includes(part))) ||
      inGroups.some(group => group.Entries.includes(artMesh.id))
    )
  })
  return matched.map(artMesh => artMesh.id)
}

/**
 * Without a model this still answers, with `modelLoaded` false, counts of 0 and empty lists.
 */
function describeArtMeshes(model: LoadedModel | null, withGroups: boolean) {
  const artMeshNames = model?.live2d.artMeshes.map(artMesh => artMesh.id) ?? []
  const artMeshTags = [...new Set(model?.live2d.artMeshes.flatMap(artMesh => artMesh.tags))]
  const groups = model?.file.ArtMeshDetails.ModelArtMeshGroups ?? []
  const list = {
    modelLoaded: model !== null,
    numberOfArtMeshNames: artMeshNames.length,
    numberOfArtMeshTags: artMeshTags.length,
    artMeshNames,
    artMeshTags,
  }
  if (!withGroups) return list
  return {
    ...list,
    numberOfArtMeshGroups: groups.length,
    artMeshGroups: groups.map(group => ({
      groupID: group.ID,
      groupName: group.Name,
      numberOfArtMeshesInGroup: group.Entries.length,
      artMeshNames: group.Entries,
    })),
  }
}
