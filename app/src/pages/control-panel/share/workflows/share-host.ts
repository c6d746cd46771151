import type { CPTabBase } from '../../tab-base.ts'
import type { WorkflowHost } from '../../workflow/host.ts'

/** The members of the workflow tab that exports and imports use. */
export type ShareHost = Pick<WorkflowHost, 'cp' | 'store' | 'catalog' | '_currentScript' | '_renderWithScroll'> &
  Pick<CPTabBase, '_applyImportedResourceConfigs'>
