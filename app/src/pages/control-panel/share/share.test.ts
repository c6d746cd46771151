import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { UnknownRecord } from '../../../../../shared/records.ts'
import type { ShareExport } from '../../../../bridge/control-panel.ts'
import { newLauncher } from './fake-launcher.ts'

const { bridge } = await vi.hoisted(() => import('../../models/fake-bridge.ts'))

vi.mock('../../../utils/toast.ts', () => ({
  showSuccess: (text: string) => bridge.journal.push(text),
  showWarning: (text: string) => bridge.journal.push(`warning ${text}`),
}))
vi.mock('../../../utils/loading-overlay.ts', () => ({ showLoading: () => {}, hideLoading: () => {} }))
/** The user ticks everything. */
vi.mock('./selection-dialog.ts', () => ({
  askWhatToShare: async () => ({ isChosen: () => true, includeAssets: true }),
}))

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {})
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

/** What went to the backend last. */
function exported(): Required<ShareExport> {
  const [, share] = bridge.calls.findLast(([name]) => name === 'cpExportShare') ?? []
  return structuredClone(share) as Required<ShareExport>
}

test('a whole panel', async () => {
  const giver = await newLauncher({ items: ['hat.png', 'fan.png'], backgrounds: ['stage'] })
  bridge.answers.cpExportShare = { success: true, assetCount: 1, skippedCount: 0 }
  await giver.panel.exportControlPanelShare()
  console.info(JSON.stringify(exported(), null, 1).slice(0, 3000), bridge.journal)
})
