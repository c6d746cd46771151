import { firstFilledText, isRecord, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { i18n } from '../../../services/i18n.ts'
import { type CameraGuideEntry, OfficialCameraGuides } from '../../control-panel/cameras/guides/official-guides.ts'
import { type Dependency, dependenciesOf } from '../dependencies.ts'
import { officialCameraDependencyKey } from '../resources/managed-ids.ts'

/** A camera of a preset. It has the position for the author's model until the user saves their own. */
export interface CameraDependency {
  readonly assetId: string
  /** Id of the camera in the control panel, once it is registered there. */
  readonly cameraId: string
  readonly title: string
  readonly officialCameraKey: string
  readonly dep: Dependency['listed']
  /** The standard framing that the camera shows, such as a close-up of the face. Null if it shows none. */
  readonly guide: CameraGuideEntry | null
  readonly displayName: string
}

/** Returns the preset's cameras. Leaves out groups of cameras, and cameras without a position. */
export function cameraDependencies(preset: Pick<LivePresetSummary, 'dependencyAssets'>): readonly CameraDependency[] {
  return dependenciesOf(preset)
    .map(({ listed }) => listed)
    .filter(dep => dep.domain === 'cameras' && isRecord(dep.configData))
    .filter(dep => !configsOf(dep).some(({ type }) => type === 'cameraFolder'))
    .map(cameraOf)
}

function cameraOf(dep: Dependency['listed']): CameraDependency {
  const config = recordOf(dep.configData)
  const { assetId, installedResourceId, installedRuntimeName } = dep
  const title = firstFilledText(config.name, dep.title, assetId)
  const camera = {
    assetId,
    cameraId: firstFilledText(installedResourceId, installedRuntimeName, config.id, assetId),
    title,
    officialCameraKey: officialCameraDependencyKey(dep, title),
    dep,
  }
  const guide = OfficialCameraGuides.resolve(camera, dep, config, configsOf(dep)[1])
  return { ...camera, guide, displayName: cameraDisplayName({ ...camera, guide }) }
}

/** Returns the author's name for the camera. Ignores a name that only repeats that of the framing. */
function cameraDisplayName({ title, cameraId, guide, dep }: Omit<CameraDependency, 'displayName'>): string {
  const [config = {}, registered = {}] = configsOf(dep)
  const names = [config, registered, dep].map(({ nameI18n }) => nameI18n).find(Boolean)
  const language = i18n.getLanguage()
  const ownName = firstFilledText(recordOf(names)[language])
  const isExplicit = [config, registered].some(
    ({ meta, cameraGuide }) =>
      recordOf(meta).cameraGuideNamesExplicit === true || recordOf(cameraGuide).namesExplicit === true,
  )
  if (ownName && (isExplicit || ownName !== OfficialCameraGuides.displayName(guide, '', language))) return ownName
  return firstFilledText(title, config.name, dep.title, registered.name, cameraId) || i18n.t('livePresets.camera')
}

/** Returns the camera's settings from the package and from the registry. */
function configsOf({ configData, assetRegistry }: UnknownRecord): readonly UnknownRecord[] {
  return [recordOf(configData), recordOf(recordOf(assetRegistry).configData)]
}
