/*
 * Checks what the build settings decide: the edition with its features, and the addresses of the
 * live-preset catalogue. The modules read these settings once, while loading, so each test stubs
 * the globals first, then resets the module cache and imports afresh.
 */
import { afterEach, expect, test, vi } from 'vitest'

afterEach(() => vi.unstubAllGlobals())

test.each([
  ['cn', true, ['zh-CN']],
  ['global', false, ['en-US', 'ja-JP', 'zh-CN']],
])('the build decides the edition: %s', async (edition, hasShop, languages) => {
  vi.stubGlobal('BUILD_EDITION', edition)
  vi.resetModules()
  const { features } = await import('./features.ts')
  expect([features.getEdition(), features.isCN(), features.isGlobal()]).toEqual([edition, hasShop, !hasShop])
  expect(features.getConfig('supportedLanguages')).toEqual(languages)

  // Of these two flags each edition has exactly one, so one element must be hidden and the other
  // shown.
  const elements = [{ dataset: { feature: 'showShop' } }, { dataset: { feature: 'showLanguageSwitcher' } }]
  vi.stubGlobal('document', { querySelectorAll: () => elements })
  features.initFeatureVisibility()
  expect(elements).toMatchObject([{ hidden: !hasShop }, { hidden: hasShop }])
})

test('the live-preset catalogue lies on both servers, at the addresses of the build', async () => {
  vi.stubGlobal('BUILD_ADDRESSES', { fileServerPrimary: 'http://127.0.0.1:8080/files', sellerNumber: '7' })
  vi.resetModules()
  const { DownloadSources } = await import('./download-sources.ts')
  // The percent-encoded form of `downloadRootDir`, followed by the manifest's name.
  const path = '%E5%9B%BD%E5%86%85%E5%90%AF%E5%8A%A8%E5%99%A8%E8%B5%84%E6%BA%90/manifest.json'
  // Only the primary server is stubbed. The fallback keeps its default address, of which just the
  // end is compared.
  expect(DownloadSources.livePresetManifestUrls()).toEqual([
    `http://127.0.0.1:8080/files/${path}`,
    expect.stringMatching(`/api/v1/file-station/download/${path}$`),
  ])
  expect(DownloadSources.packageFileName).toBe('creator_7_official_live_presets.zip')
})
