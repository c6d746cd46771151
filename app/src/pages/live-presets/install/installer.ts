/*
 * Offers the installation of one preset with the caller's options, and of a list of presets for
 * their files alone. Both go through the same gate, so two installations don't overlap. The list
 * enters the gate anew for each preset and sums up the results, then reloads the panel's lists
 * once at the end.
 */
import { ExclusiveGate } from '../../../../../shared/async/exclusive-gate.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import type { Panel } from '../../control-panel/panel.ts'
import { installDependencies } from './install.ts'
import type { DependencyInstallResult, InstallOptions } from './install-records.ts'
import { refreshControlPanelResources } from './panel-lists.ts'

export interface DependencyInstallTotals {
  /** Number of files that VTube Studio didn't have before. */
  readonly total: number
  /**
   * Configs found in the presets, not configs applied.
   */
  readonly configCount: number
  readonly fileCount: number
  readonly refreshDomains: readonly string[]
}

/** Installs the assets of presets, one preset at a time. */
export class DependencyInstaller {
  /**
   * A function, so that a queued installation gets the panel of the moment it starts, not of the
   * moment it was requested.
   */
  readonly #panel: () => Panel
  readonly #queue = new ExclusiveGate()

  constructor(panel: () => Panel) {
    this.#panel = panel
  }

  installLivePresetDependencies(
    preset: LivePresetSummary,
    options: InstallOptions = {},
  ): Promise<DependencyInstallResult> {
    return this.#queue.run(() => installDependencies(this.#panel(), preset, options))
  }

  /**
   * Installs the files of several presets without changing the user's settings. An asset that presets share is
   * installed once.
   */
  async installLivePresetDependenciesForList(
    presets: readonly LivePresetSummary[],
    domains: readonly string[],
  ): Promise<DependencyInstallTotals> {
    const counts = { total: 0, configCount: 0, fileCount: 0 }
    const changed = new Set<string>()
    for (const preset of withoutRepeats(presets)) {
      // Without the reload, each preset is sorted by the panel's lists as last loaded.
      const options = { domains, applyResourceConfigs: false, refreshResources: false }
      const installed = await this.installLivePresetDependencies(preset, options)
      const { newCount, configCount, fileCount, refreshDomains } = installed
      counts.total += newCount
      counts.configCount += configCount
      counts.fileCount += fileCount
      for (const domain of refreshDomains) changed.add(domain)
    }
    // Given domains are reloaded even if nothing in them changed; with an empty list, only the
    // changed ones are.
    await refreshControlPanelResources(this.#panel(), domains.length > 0 ? domains : [...changed])
    return { ...counts, refreshDomains: [...changed] }
  }
}

function withoutRepeats(presets: readonly LivePresetSummary[]): readonly LivePresetSummary[] {
  const seen = new Set<string>()
  const isNew = ({ domain, packageId, assetId, payloadPath, title }: LivePresetSummary['dependencyAssets'][number]) => {
    // Asset `cup` of package `p1` gives `items:p1:cup` in every preset, so only the first preset
    // keeps it. The path or title stands in for a missing id.
    const key = [domain, packageId, assetId || payloadPath || title].join(':')
    const isFirst = !seen.has(key)
    seen.add(key)
    return isFirst
  }
  // Copies the presets, so the caller's objects keep their full lists. A preset left with no
  // assets is dropped, and its configs aren't counted.
  return presets
    .map(preset => ({ ...preset, dependencyAssets: (preset.dependencyAssets ?? []).filter(isNew) }))
    .filter(({ dependencyAssets }) => dependencyAssets.length > 0)
}
