import type { WorkflowCatalog } from '../catalog.ts'
import type { PlayableStep } from '../records.ts'
import { operationsOf } from './tab-operations.ts'

/** Some tabs read their cards when the user first looks at them. A workflow may need them sooner. */
const readers = { items: '_fetchItems', models: '_fetchModels', backgrounds: '_fetchBackgrounds' } as const

/** Nobody can say yet what the tab has. */
export function isUnread(catalog: WorkflowCatalog, moduleId: string): moduleId is keyof typeof readers {
  return Object.hasOwn(readers, moduleId) && operationsOf(catalog.getTab(moduleId))._hasFetched === false
}

/** False when all were read before. */
export async function readTabsOf(catalog: WorkflowCatalog, steps: readonly PlayableStep[]): Promise<boolean> {
  const unread = [...new Set(steps.map(({ moduleId }) => moduleId))].filter(moduleId => isUnread(catalog, moduleId))
  await Promise.all(
    unread.map(moduleId => {
      const tab = operationsOf(catalog.getTab(moduleId))
      return tab[readers[moduleId as keyof typeof readers]]?.({ silent: true })
    }),
  )
  return unread.length > 0
}
