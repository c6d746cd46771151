import { firstFilledText, type UnknownRecord } from '../../../../../shared/records.ts'
import type { Dependency } from '../dependencies.ts'
import { buildInstalledAssetRecord } from './asset-records.ts'
import type { AssetFailure, InstalledAssetRecord } from './install-records.ts'
import { InstalledAssetMap } from './installed-assets.ts'

/** What one installation has done so far. */
export class InstallWork {
  readonly installed = new InstalledAssetMap()
  readonly changedDomains = new Set<string>()
  readonly failures: AssetFailure[] = []
  readonly protectedFailures: AssetFailure[] = []
  /** Files that VTube Studio did not have before. */
  newCount = 0
  readonly #blocking = new Map<string, AssetFailure>()
  readonly #required: ReadonlySet<string>

  constructor(required: readonly string[]) {
    this.#required = new Set(required)
  }

  get blockingFailures(): readonly AssetFailure[] {
    return [...this.#blocking.values()]
  }

  /** Lists of the control panel that show something else now. */
  markChanged(domain: string): void {
    this.changedDomains.add(domain)
    if (domain === 'physicsWind') this.changedDomains.add('backgrounds')
    if (domain === 'colorOverlay') this.changedDomains.add('effects')
  }

  /** Notes down where an asset is now, on the dependency itself too. */
  register(dependency: Dependency, source: UnknownRecord, sourcePath = ''): InstalledAssetRecord {
    const { domain } = dependency.asset
    const record = buildInstalledAssetRecord(domain, dependency, source, sourcePath)
    const { success, installedResourceId, runtimeName } = record
    mark(dependency, success ? 'registered' : 'failed', installedResourceId, runtimeName || installedResourceId)
    this.installed.register(dependency, record)
    if (success && domain !== 'audio' && !source.wasThere && !source.reused) this.newCount += 1
    return record
  }

  /** Only what an item scene of the show needs keeps the show from beginning. */
  block(failure: UnknownRecord, assetId = ''): void {
    const id = firstFilledText(assetId, failure.assetId, failure.requestedAssetId)
    const reason = firstFilledText(failure.reason, failure.code) || 'install_failed'
    const key = `${id}:${reason}`
    if (this.#required.has(id) && !this.#blocking.has(key)) {
      this.#blocking.set(key, { ...failure, assetId: id, requiredBy: 'itemScene' })
    }
  }
}

/** Both views of the asset tell of it from now on. */
export function mark(
  { asset, listed }: Dependency,
  installStatus: 'registered' | 'failed',
  installedResourceId: string,
  installedRuntimeName: string,
): void {
  for (const view of [asset, listed]) Object.assign(view, { installStatus, installedResourceId, installedRuntimeName })
}
