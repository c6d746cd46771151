/*
 * Runs the whole export against a fake bridge, with the dialog replaced by a mock that returns the
 * creator's choice. The `publish` helper sets up one workflow, the profile and the backend's
 * answer, runs the export, and returns the last message shown together with what was stored. The
 * tests compare these, so they cover the path from the permission check to the stored ids.
 * Expected messages contain translation keys such as `publish.done` instead of translated texts.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AccountProfile } from '../../../../../shared/account.ts'
import { newLauncher } from '../share/fake-launcher.ts'
import type { LivePresetPublishOptions } from './options.ts'

const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

vi.mock('../../../utils/toast.ts')
vi.mock('../../../utils/loading-overlay.ts', () => ({ showLoading: () => {}, hideLoading: () => {} }))
/**
 * Vitest moves `vi.mock` calls above the imports, so the function that the factory below refers to
 * must be created early too, which `vi.hoisted` does.
 */
const decide = vi.hoisted(() => vi.fn())
vi.mock('./dialog/publish-dialog.ts', () => ({ showLivePresetPublishDialog: decide }))

const creator = { user: { user_id: 7, is_creator: true } }

beforeEach(() => {
  vi.stubGlobal('BUILD_EDITION', 'cn')
})
// Undoes the spy on `accountPage.open`. Stubbed globals aren't affected by this call, and
// `beforeEach` sets the edition again anyway.
afterEach(() => vi.restoreAllMocks())

/** Publishes a creator's only workflow, with the given answer of the backend. */
async function publish(
  profile: AccountProfile | null,
  answer: object = {},
  choice: Partial<LivePresetPublishOptions> | null = {},
  { moduleId = 'items', type = 'item', targetId = 'hat.png', meta = {}, audios = [] as object[] } = {},
) {
  // `hat.png` is the one item that exists, so the default step finds its target and `gone.png`
  // doesn't.
  const launcher = await newLauncher({ items: ['hat.png'] })
  bridge.answers.cpCoListPresets = { success: true, all: [{ id: 'warm', name: 'Warm', mode: 'static' }] }
  const { accountPage } = await import('../../account/account-page.ts')
  accountPage.profile = profile
  const open = vi.spyOn(accountPage, 'open').mockResolvedValue()
  const show = launcher.addWorkflow({ name: 'Show', steps: [{ moduleId, type, targetId, meta }], audios })
  // The key is the asset id that the export gives to `hat.png`. It must match the id in the
  // skipped assets further down.
  const rules = { items_hat_png: { runtimeProtection: 'encrypted-vfs' } }
  const given = { title: 'T', version: '1.0.4', scriptIds: [show?.id], presetOptions: {}, assetRules: rules }
  // A null `choice` is passed on as null, which stands for a closed dialog. Otherwise `choice` is
  // spread last and can replace any default.
  decide.mockResolvedValue(choice && { packageId: 'mine', livePresetId: 'hello', ...given, ...choice })
  bridge.answers.officialPackageExport = answer
  const { exportLivePresetPackage } = await import('./publisher.ts')
  await exportLivePresetPackage(launcher.tab('workflow'))
  const { loadLivePresetPublishMeta } = await import('./storage/publish-meta.ts')
  const { loadLivePresetAssetRuleMemory } = await import('./storage/asset-rules.ts')
  // Read under `mine`, the default package id. A test that chooses another id would find no
  // publish data here.
  const memory = [loadLivePresetPublishMeta('mine'), loadLivePresetAssetRuleMemory()] as const
  return { said: bridge.journal.at(-1), memory, show, open }
}

test('publishing packs a colour overlay that no tab has loaded yet, and names a deleted one as missing', async () => {
  const light = { moduleId: 'postfx', type: 'co_light', meta: { assetId: 'light' } }
  const exported = async (targetId: string) => {
    const { said } = await publish(creator, done, {}, { ...light, targetId })
    // Takes the last export call, because `exported` runs twice within the test and an earlier
    // call may still be recorded.
    const [, request] = bridge.calls.findLast(([name]) => name === 'officialPackageExport') ?? []
    return [said, (request as { readonly assets: readonly object[] }).assets]
  }
  expect(await exported('warm')).toMatchObject([
    'success publish.done',
    [{ assetId: 'light', data: { mode: 'static' } }],
  ])
  // The export still goes through without the overlay: its asset list is empty and the creator
  // gets a warning instead of the success message.
  expect(await exported('gone')).toEqual(['warning publish.incomplete\ngone: publish.assetGone', []])
})

/**
 * Declared below a test that uses it, which works because test callbacks run only after the whole
 * module has been evaluated.
 */
const done = { success: true, outputPath: 'D:\\mine.zip', assetCount: 1, skippedCount: 0, skippedAssets: [] }

test('publishing stores ids, version and protection for the next version', async () => {
  const { said, memory, show } = await publish(creator, done)
  expect(said).toBe('success publish.done')
  expect(memory).toMatchObject([
    {
      packageId: 'mine',
      version: '1.0.4',
      livePresetId: 'hello',
      presets: { [show?.id ?? '']: { livePresetId: 'hello' } },
    },
    { items_hat_png: { runtimeProtection: 'encrypted-vfs', savedAt: expect.any(Number) } },
  ])
})

test('the creator is warned when a package lacks a file, and its version is stored all the same', async () => {
  // The backend reports the asset id, whereas the message expected below names the asset by its
  // title, `hat.png`.
  const skipped = { skippedCount: 1, skippedAssets: [{ assetId: 'items_hat_png', reason: '找不到素材文件' }] }
  const { said, memory } = await publish(creator, { ...done, ...skipped })
  expect(said).toBe('warning publish.incomplete\nhat.png: 找不到素材文件')
  expect(memory[0].version).toBe('1.0.4')
})

test('publishing warns of deleted files and of music without a file', async () => {
  const { said } = await publish(creator, done, {}, { targetId: 'gone.png', audios: [{ name: 'song.mp3', path: '' }] })
  // Both names share one reason, so they are joined in a single line.
  expect(said).toBe('warning publish.incomplete\ngone.png、song.mp3: publish.assetGone')
})

// Both answers have `success: false`. The cancelled one gets its own message, while the other
// shows the backend's error text.
test.each([
  ['closes the save dialog', { success: false, cancelled: true }, 'warning publish.cancelled'],
  ['has a full disk', { success: false, error: '磁盘空间不足' }, 'warning 磁盘空间不足'],
])('publishing stores nothing when the creator %s', async (_case, answer, reason) => {
  const { said, memory } = await publish(creator, answer)
  expect([said, ...memory]).toEqual([reason, { presets: {} }, {}])
})

test('publishing opens the account page for users who are not creators', async () => {
  for (const profile of [null, { user: { is_creator: false } }]) {
    const { said, open } = await publish(profile, done)
    expect([said, open.mock.calls.length]).toEqual(['warning publish.refused', 1])
  }
  // Here the creator passes the check but closes the dialog, so no export call may follow.
  await publish(creator, done, null)
  expect(bridge.calls.some(([name]) => name === 'officialPackageExport')).toBe(false)
})
