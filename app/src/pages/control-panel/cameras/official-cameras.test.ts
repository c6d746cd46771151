/*
 * Checks how cameras are divided into the user's own and those of live presets, and which name a
 * camera shows before and after a rename. The cameras are built by `normalizedCamera` from partial
 * records, so each case lists just the members that matter to it.
 */
import { expect, test, vi } from 'vitest'
import { i18n } from '../../../services/i18n.ts'
import type { Folder } from '../folder-store.ts'
import { cameraName, renamePatch } from './camera-name.ts'
import { normalizedCamera } from './camera-record.ts'
import { splitCameras } from './official-cameras.ts'

// Hoisted code runs before the static imports, so the fake bridge is loaded ahead of the modules
// under test.
await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

test('what live presets brought along stands apart, once, whatever folder names it', () => {
  const sources = { mine: '', preset: 'Official_Live_Preset', member: '', both: 'official_live_preset_runtime' }
  const cameras = Object.entries(sources).map(([id, source]) => normalizedCamera({ id, source }))
  const names = { own: 'Mine', marked: 'x', named: '官方预设镜头', garbled: '瀹樻柟棰勮\u{e195}闀滃ご' }
  const folders = Object.entries(names).map(
    ([id, name], order): Folder => ({
      id,
      name,
      order,
      ...(id === 'marked' ? { source: 'official_live_preset' } : {}),
    }),
  )
  // `preset` is official by its own source although a user's folder holds it, and `member` only
  // through its folder. `both` qualifies by source and by two folders but must appear once. `gone`
  // has no camera and is dropped.
  const members: Record<string, string[]> = { own: ['preset'], named: ['both', 'gone'], garbled: ['member', 'both'] }
  const { own, ownFolders, official } = splitCameras(cameras, folders, id => members[id] ?? [])
  expect([own, ownFolders, official].map(list => list.map(({ id }) => id))).toEqual([
    ['mine'],
    ['own'],
    ['preset', 'both', 'member'],
  ])
})

// The first two cases differ in `officialCameraKey`: with it, the translation gives way to `name`.
test.each([
  ['its own name', { name: 'Far', nameI18n: { 'zh-CN': '全身镜头' }, officialCameraKey: 'full_body' }, 'Far'],
  ['one that was typed', { name: 'Far', nameI18n: { 'zh-CN': '远' } }, '远'],
  [
    'one that its creator chose',
    { cameraGuide: { key: 'official:full_body', nameI18n: { 'zh-CN': '全身镜头' }, namesExplicit: true } },
    '全身镜头',
  ],
  ['one in another language', { name: 'Far', nameI18n: { 'ja-JP': '遠い' } }, '遠い'],
])('a camera shows %s', (_case, camera, expected) => {
  expect(cameraName(normalizedCamera(camera))).toBe(expected)
})

test.each([
  ['its own name', { name: 'Far' }],
  ['a translation', { name: 'Far', nameI18n: { 'zh-CN': '远', 'ja-JP': '遠い' } }],
  ['one that came with its framing', { cameraGuide: { nameI18n: { 'zh-CN': '远' } } }],
])('a camera that showed %s shows the new one once it is renamed', (_case, given) => {
  const camera = normalizedCamera(given)
  const renamed = { ...camera, ...renamePatch(camera, 'Near') }
  for (const language of ['en-US', 'ja-JP', 'zh-CN'] as const) {
    // A translation left behind by the patch would show up in its own language, so the new name is
    // checked in each.
    vi.spyOn(i18n, 'getLanguage').mockReturnValue(language)
    expect(cameraName(renamed)).toBe('Near')
  }
  vi.restoreAllMocks()
  // Renaming to the stored name must not change what is shown, for example when a translation
  // hides `Far`.
  expect(cameraName({ ...camera, ...renamePatch(camera, camera.name) })).toBe(cameraName(camera))
})
