import type { CPTabBase } from '../../tab-base.ts'
import type { WorkflowHost } from '../../workflow/host.ts'

/** The workflow tab, as far as bundles need it. */
export type ShareHost = Pick<WorkflowHost, 'cp' | 'store' | 'catalog' | '_currentScript' | '_renderWithScroll'> &
  Pick<CPTabBase, '_applyImportedResourceConfigs'>
