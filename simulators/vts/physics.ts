/*
 * Lets plugins read a model's physics settings and override them for a few seconds. Overrides are
 * kept on the loaded model, so they vanish with it, and each carries its own end time. No timer
 * removes them: `presentOverrides` leaves out expired ones whenever the list is read. As long as
 * one is present, its plugin alone may set more.
 */
import { clamp } from '../../shared/numbers.ts'
import { isRecord, type UnknownRecord } from '../../shared/records.ts'
import type { LoadedModel, Models } from './models.ts'
import { ApiError, flagIn, numberIn, type RequestTable, recordsIn, textIn } from './request.ts'

export interface PhysicsOverride {
  readonly kind: 'strength' | 'wind'
  /** Id of the physics group; empty for the base value. */
  readonly groupID: string
  /**
   * A whole number from 0 to 100 for the base value, a factor from 0 to 2 for a group.
   */
  readonly value: number
  readonly plugin: string
  /**
   * Milliseconds on the clock of `performance.now()`.
   */
  readonly endsAt: number
}

/**
 * Takes `models` and not a model, because the current one can change between requests.
 */
export function physicsRequests(models: Models): RequestTable {
  return {
    GetCurrentModelPhysicsRequest: () => describePhysics(models.current),

    SetCurrentModelPhysicsRequest(data, session) {
      const model = models.current
      if (!model) throw new ApiError(700, 'No model is loaded.')
      if (model.live2d.physicsGroups.length === 0) throw new ApiError(701, 'The model has no physics.')
      const plugin = session.plugin?.name ?? ''
      // Expired overrides no longer count, so another plugin can take over when the last one ends,
      // at most 5 seconds after it was set.
      const present = presentOverrides(model)
      if (present.some(override => override.plugin !== plugin)) {
        throw new ApiError(702, 'Another plugin controls the physics.')
      }
      // Both lists are checked in full before anything is stored; an error in either leaves the
      // old overrides in place.
      const wanted = [...overridesIn(data, 'strength', model, plugin), ...overridesIn(data, 'wind', model, plugin)]
      if (wanted.length === 0) throw new ApiError(703, 'No overrides were given.')
      // Kind and group must both match. A new strength for group A replaces the old strength of A
      // but keeps its wind.
      const isReplaced = (old: PhysicsOverride) =>
        wanted.some(override => override.kind === old.kind && override.groupID === old.groupID)
      model.physicsOverrides = [...present.filter(old => !isReplaced(old)), ...wanted]
      return {}
    },
  }
}

/** Returns the physics overrides that have not expired. */
export function presentOverrides(model: LoadedModel): readonly PhysicsOverride[] {
  return model.physicsOverrides.filter(override => override.endsAt > performance.now())
}

function overridesIn(
  data: UnknownRecord,
  kind: PhysicsOverride['kind'],
  model: LoadedModel,
  plugin: string,
): PhysicsOverride[] {
  const overrides = recordsIn(data, `${kind}Overrides`).map(entry => {
    // Tested before `numberIn` reads the value, so that a missing one gets its own error.
    if (entry.value === undefined) throw new ApiError(705, 'An override has no value.')
    const isBase = flagIn(entry, 'setBaseValue')
    // The base value belongs to no group, so an id given with it is not read.
    const groupID = isBase ? '' : textIn(entry, 'id')
    if (!isBase && !model.live2d.physicsGroups.some(group => group.id === groupID)) {
      throw new ApiError(704, `The model has no physics group "${groupID}".`)
    }
    const value = numberIn(entry, 'value')
    // Times outside the range are adjusted, not refused: 0.1 becomes 0.5 and 10 becomes 5.
    const seconds = clamp(numberIn(entry, 'overrideSeconds'), 0.5, 5)
    return {
      kind,
      groupID,
      value: isBase ? clamp(Math.round(value), 0, 100) : clamp(value, 0, 2),
      plugin,
      endsAt: performance.now() + seconds * 1000,
    }
  })
  // Runs per kind, so a group may have both a strength and a wind. Two base values share the empty
  // id and count as a duplicate as well.
  const groups = new Set(overrides.map(override => override.groupID))
  if (groups.size < overrides.length) throw new ApiError(706, 'A physics group was given twice.')
  return overrides
}

function describePhysics(model: LoadedModel | null) {
  // Without a model, the empty objects lead to the same defaults as missing settings do. Strengths
  // and multipliers come from the file, so running overrides do not show in them.
  const settings = model?.file.PhysicsSettings ?? {}
  const customized = model?.file.PhysicsCustomizationSettings ?? {}
  const groups = model?.live2d.physicsGroups ?? []
  // One override is enough to name the plugin, since all present ones belong to the same plugin.
  const [override] = model ? presentOverrides(model) : []
  return {
    modelLoaded: model !== null,
    modelName: model?.entry.name ?? '',
    modelID: model?.entry.id ?? '',
    modelHasPhysics: groups.length > 0,
    physicsSwitchedOn: groups.length > 0 && settings.Use !== false,
    usingLegacyPhysics: settings.UseLegacyPhysics === true,
    physicsFPSSetting: -1,
    baseStrength: numberOr(settings.PhysicsStrength, 50),
    baseWind: numberOr(settings.WindStrength, 0),
    apiPhysicsOverrideActive: override !== undefined,
    apiPhysicsOverridePluginName: override?.plugin ?? '',
    physicsGroups: groups.map(group => ({
      groupID: group.id,
      groupName: group.name,
      strengthMultiplier: multiplier(customized.PhysicsMultipliersPerPhysicsGroup, group.id),
      windMultiplier: multiplier(customized.WindMultipliersPerPhysicsGroup, group.id),
    })),
  }
}

/**
 * Takes the first entry with the group's id. A missing list, entry or number gives 1, which
 * changes nothing as a factor.
 */
function multiplier(entries: unknown, groupID: string): number {
  const entry = Array.isArray(entries)
    ? entries.filter(isRecord).find(candidate => candidate.ID === groupID)
    : undefined
  return numberOr(entry?.Value, 1)
}

function numberOr(value: unknown, otherwise: number): number {
  return typeof value === 'number' ? value : otherwise
}
