/*
 * Renders one list entry for an asset that a preset needs, with its picture, name, domain and
 * install state. The state is worked out on each call, so a row is only as current as the
 * rendering that asked for it.
 */
import { html, type TemplateResult } from 'lit-html'
import { firstFilledText } from '../../../../../shared/records.ts'
import type { PresetDependency } from '../../../../bridge/live-presets.ts'
import { dependencyInstallState } from '../install/install-state.ts'
import { domainIcon, domainLabel } from '../view/domains.ts'
import { imageView } from '../view/media.ts'

/** Shows an asset of a preset with its install state. */
export function renderDependency(dependency: PresetDependency): TemplateResult {
  const { code, label, hint } = dependencyInstallState(dependency)
  const { domain, assetId, title, resolvedPreview } = dependency
  const name = firstFilledText(title, assetId)
  const { image, gif, cover } = resolvedPreview
  // The first filled path wins, so a still image goes before a GIF. Without a path the row shows
  // the domain's icon.
  const path = image || gif || cover
  return html`
    <li class="live-preset-need dep-state-${code}">
      <span class="live-preset-need-icon">${path ? imageView({ path, version: path, alt: name }) : domainIcon(domain)}</span>
      <span class="live-preset-need-title">${name}</span>
      <span class="live-preset-need-domain">${domainLabel(domain)}</span>
      <span class="live-preset-need-state"><strong>${label}</strong> ${hint}</span>
    </li>
  `
}
