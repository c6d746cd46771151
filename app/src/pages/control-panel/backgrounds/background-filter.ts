/*
 * Defines the background filters, checks entries against them and draws the buttons to choose one.
 * The keys of `labels` are the single source: the type, the name check and the buttons all derive
 * from them, but matchesFilter handles its cases by hand.
 */
import { html, type TemplateResult } from 'lit-html'
import { isBackgroundFile } from '../../../../../shared/media-files.ts'
import type { BackgroundEntry } from '../../../../bridge/control-panel.ts'
import { i18n } from '../../../services/i18n.ts'

const labels = { all: 'cp.filterAll', image: 'cp.backgrounds.images', video: 'cp.backgrounds.videos' } as const

export type BackgroundFilter = keyof typeof labels

export function isBackgroundFilter(name: string | undefined): name is BackgroundFilter {
  // Looks at own keys, so an inherited name such as 'toString' is rejected.
  return name !== undefined && Object.hasOwn(labels, name)
}

export function matchesFilter(
  { isVideo, fileName }: Pick<BackgroundEntry, 'isVideo' | 'fileName'>,
  filter: BackgroundFilter,
): boolean {
  if (filter === 'all') return true
  // A file that is neither a video nor a recognised background file appears under 'all' alone.
  return filter === 'video' ? isVideo : !isVideo && isBackgroundFile(fileName)
}

export function filterBar(current: BackgroundFilter): TemplateResult {
  return html`
    <div class="segmented cp-filters" role="group" aria-label=${i18n.t('cp.tabBackgrounds')}>
      ${Object.entries(labels).map(
        ([filter, label]) => html`
          <button class=${filter === current ? 'active' : ''} type="button" aria-pressed=${filter === current}
            data-cp-interactive="1" data-bg-filter=${filter}>${i18n.t(label)}</button>
        `,
      )}
    </div>
  `
}
