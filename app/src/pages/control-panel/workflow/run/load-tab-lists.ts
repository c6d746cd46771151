import { isNotLoaded } from '../../../../stage/strategies.ts'
import type { Panel } from '../../panel.ts'
import { readListsOf } from '../../share/read-lists.ts'
import type { PlayableStep } from '../workflow-records.ts'

type Tabs = Pick<Panel, 'getTab'>

/** Loads the lists of the tabs that the steps refer to. False when all of them were loaded already. */
export async function loadTabListsOf(tabs: Tabs, steps: readonly PlayableStep[]): Promise<boolean> {
  const notLoaded = [...new Set(steps.map(({ moduleId }) => moduleId))].filter(moduleId => isNotLoaded(tabs, moduleId))
  await readListsOf(tabs, notLoaded)
  return notLoaded.length > 0
}
