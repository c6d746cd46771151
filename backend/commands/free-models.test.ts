/*
 * Runs the commands that list and download free models against simulated services, and reads the
 * delivered files to see which version the user ends up with. The shared place holds the folder,
 * the recorded progress and the faults to be caused, and take shortens the download call.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import type { FreeCampaign } from '../../shared/free-models.ts'
import { withServices } from '../../simulators/services/with-services.ts'
import { isIntact, readProduct } from '../models/encrypted-models.ts'

const place = withServices()

test('a free model is downloaded once, and again when it is damaged', async () => {
  const { campaigns } = await place.run('free-list')
  const [campaign] = campaigns as FreeCampaign[]
  expect(campaign).toMatchObject({ character_name: '云朵绵羊', free_until: expect.stringMatching(/^\d{4}-\d\d-\d\d$/) })

  const file = path.join(place.vts, 'Nimbus_Cloud_free.dat')
  expect(await take('31', '云朵绵羊')).toEqual({ success: true })
  expect(readProduct(file).is_free).toBe(true)
  expect(place.progress.at(-1)).toMatchObject({ scope: 'free_model', percent: 100 })
  expect(await take('31', '云朵绵羊')).toMatchObject({ success: true, skipped: true, existing_model: true })

  // Cutting off the last nine bytes damages the file, so it no longer counts as present and the
  // next call downloads it again.
  writeFileSync(file, readFileSync(file).subarray(0, -9))
  expect(await take('31', '云朵绵羊')).toEqual({ success: true })
  expect(isIntact(file)).toBe(true)
})

test('buying a free model replaces it by the full version for good', async () => {
  const order_id = place.services.shop.addPurchase(212, 'a@stream.example')
  await place.run('shop-download', { vts: place.vts, product_id: '212', order_id })
  // The full version is expected under the file name of the free one, with no second file beside
  // it.
  const file = path.join(place.vts, 'Nimbus_Cloud_free.dat')
  expect(readProduct(file).is_free).toBe(false)
  expect(await take('31', '云朵绵羊')).toMatchObject({ skipped: true, already_owned: true })
  // This name doesn't match the installed model, so it is recognised only after the download
  expect(await take('31', 'cloud sheep')).toMatchObject({ skipped: true, already_owned: true })
  expect(readProduct(file).is_free).toBe(false)
  expect(existsSync(path.join(place.vts, 'Nimbus_Cloud.dat'))).toBe(false)
})

test.each([
  ['waits on a cloud disk', '32', { code: 'FREE_MODEL_EXTERNAL_DOWNLOAD', download_info: { extract_code: 'fr33' } }],
  ['is not free any more', '28', { code: 'CAMPAIGN_OVER', error: expect.any(String) }],
])('a model that %s', async (_case, campaign, expected) => {
  // The name must not match an installed model, or the command would answer before it asks the
  // service.
  expect(await take(campaign, 'x')).toMatchObject({ success: false, ...expected })
})

test('a list that cannot be read is empty and says why', async () => {
  place.services.faults.add('free-models/campaigns', { kind: 'broken', status: 500 })
  // The list is there even in a failed answer, so a caller can go through it without checking
  // first.
  expect(await place.run('free-list')).toMatchObject({ success: false, campaigns: [], error: expect.any(String) })
})

function take(campaign_id: string, character: string) {
  return place.run('free-download', { vts: place.vts, campaign_id, character })
}
