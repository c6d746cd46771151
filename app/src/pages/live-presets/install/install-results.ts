import { firstFilledText, type UnknownRecord } from '../../../../../shared/records.ts'
import type { Dependency } from '../dependencies.ts'
import { buildInstalledAssetRecord } from './asset-records.ts'
import type { AssetFailure, InstalledAssetRecord } from './install-records.ts'
import { InstalledAssetMap } from './installed-assets.ts'

/** Collects the results of one installation. */
export class InstallResults {
  readonly installed = new InstalledAssetMap()
  readonly changedDomains = new Set<string>()
  readonly failures: AssetFailure[] = []
  readonly protectedFailures: AssetFailure[] = []
  /** Number of files that VTube Studio didn't have before. */
  newCount = 0
  readonly #blocking = new Map<string, AssetFailure>()
  readonly #required: ReadonlySet<string>

  constructor(required: readonly string[]) {
    this.#required = new Set(required)
  }

  get blockingFailures(): readonly AssetFailure[] {
    return [...this.#blocking.values()]
  }

  /** Marks the lists of the control panel that must be reloaded. */
  markChanged(domain: string): void {
    this.changedDomains.add(domain)
    if (domain === 'physicsWind') this.changedDomains.add('backgrounds')
    if (domain === 'colorOverlay') this.changedDomains.add('effects')
  }

  /** Records that an asset is installed, both in the results and on the dependency. */
  register(dependency: Dependency, source: UnknownRecord, sourcePath = ''): InstalledAssetRecord {
    const { domain } = dependency.asset
    const record = buildInstalledAssetRecord(domain, dependency, source, sourcePath)
    const { success, installedResourceId, runtimeName } = record
    setInstallState(
      dependency,
      success ? 'registered' : 'failed',
      installedResourceId,
      runtimeName || installedResourceId,
    )
    this.installed.register(dependency, record)
    if (success && domain !== 'audio' && !source.wasThere && !source.reused) this.newCount += 1
    return record
  }

  /** Adds a failure that keeps the preset from starting. Ignores assets that its item scenes don't need. */
  block(failure: UnknownRecord, assetId = ''): void {
    const id = firstFilledText(assetId, failure.assetId, failure.requestedAssetId)
    const reason = firstFilledText(failure.reason, failure.code) || 'install_failed'
    const key = `${id}:${reason}`
    if (this.#required.has(id) && !this.#blocking.has(key)) {
      this.#blocking.set(key, { ...failure, assetId: id, requiredBy: 'itemScene' })
    }
  }
}

/** Writes the install state into both records of the asset. */
export function setInstallState(
  { asset, listed }: Dependency,
  installStatus: 'registered' | 'failed',
  installedResourceId: string,
  installedRuntimeName: string,
): void {
  for (const view of [asset, listed]) Object.assign(view, { installStatus, installedResourceId, installedRuntimeName })
}
