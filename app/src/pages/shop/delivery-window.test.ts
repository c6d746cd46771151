/*
 * Checks that replace() changes the stage of a DeliveryWindow only while the stage passed as shown
 * is still the current one. The modal and the views are stubbed, so nothing is drawn.
 */
import { expect, test, vi } from 'vitest'
import { DeliveryWindow } from './delivery-window.ts'

vi.mock('../../components/modal.ts', () => ({
  Modal: class {
    redraw() {}
  },
}))
vi.mock('../../utils/toast.ts')
vi.mock('./delivery-view.ts', () => ({}))
vi.mock('./shop-dialog.ts', () => ({}))

test('an image that fails after the download does not show the download again, which could not be closed', () => {
  const download = { kind: 'download', progress: { percent: 99, text: '' } } as const
  const window = new DeliveryWindow({ isRepeated: true, product: { product_id: 1 }, stage: download, goTo: () => {} })
  window.replace(download, download)
  expect(window.isDownloading).toBe(true)
  window.show({ kind: 'delivered', needsLetter: true })
  // The current stage is now 'delivered', so this late call must change nothing.
  window.replace(download, download)
  expect(window.isDownloading).toBe(false)
})
