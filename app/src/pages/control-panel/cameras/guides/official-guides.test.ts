/*
 * Checks how loose texts and camera records are matched to an official framing, and how a framing
 * inside a camera is completed from the official one.
 */
import { expect, test, vi } from 'vitest'
import { OfficialCameraGuides } from './official-guides.ts'

await vi.hoisted(() => import('../../../../services/fake-bridge.ts'))

/**
 * The methods can be taken off the object because they call each other through
 * `OfficialCameraGuides`, not through `this`.
 */
const { canonical, resolve, displayName, hint } = OfficialCameraGuides

// The prefix is handled before the generic words, so 'official_camera' becomes a key without a
// framing, while 'Camera' gives an empty text.
test.each([
  ['Official:Half Body', 'official:half_body'],
  ['OFFICIAL_half body', 'official:half_body'],
  ['半身', 'official:half_body'],
  ['Close-up Face', 'official:close_face'],
  ['脸部 close', 'official:close_face'],
  ['official:半身', 'official:半身'],
  ['official_camera', 'official:camera'],
  ['Camera', ''],
  ['my cam', 'my_cam'],
  [undefined, ''],
])('%s means %s', (text, key) => {
  expect(canonical(text)).toBe(key)
})

// Slugs drop kana: '顔アップ' is matched by '顔' alone, and 'デスクトーク' leaves nothing to match.
// 'constructor' must not find a member inherited by the registry object.
test.each([
  ['its name', { name: '全身镜头' }, 'official:full_body'],
  ['a Japanese name', { title: '顔アップ' }, 'official:close_face'],
  ['a key deep inside', { id: 'x', raw: { meta: { officialCameraKey: 'official:desk_talk' } } }, 'official:desk_talk'],
  [
    'the registry',
    { assetRegistry: { configData: { meta: { officialCameraKey: 'left_face' } } } },
    'official:left_face',
  ],
  ['a key before its name', { officialCameraKey: 'half_body', name: 'Full Body' }, 'official:half_body'],
  ['a Japanese name without ideographs', { name: 'デスクトーク' }, undefined],
  ['a prefix and no guide', { name: 'official_camera' }, undefined],
  ['a name of everything', { name: 'constructor' }, undefined],
])('a camera is known by %s', (_case, item, key) => {
  expect(resolve(null, item)?.key).toBe(key)
})

test('a framing that comes along counts first and takes what it lacks from the official one', () => {
  // The framing inside ends the search, so the official key in `meta` is not used and the key
  // stays empty.
  const own = { cameraGuide: { pose: { x: 1 } }, meta: { officialCameraKey: 'official:half_body' } }
  expect(resolve(own)).toMatchObject({ key: '', safeKey: '', layout: 'custom', pose: { x: 1 } })
  const renamed = resolve({ guide: { key: 'official:full_body', nameI18n: { 'en-US': 'Whole' } } })
  expect(renamed).toMatchObject({ key: 'official:full_body', safeKey: 'official_full_body', layout: 'full-body' })
  expect(['en-US', 'zh-CN', 'ja-JP'].map(language => displayName(renamed, '', language))).toEqual([
    'Whole',
    '全身镜头',
    '全身',
  ])
  expect(hint(renamed, '', 'en-US')).toContain('whole model')
  // Japanese and Chinese are missing, so the search goes on to English before the fallback.
  expect(displayName({ nameI18n: { 'en-US': 'Only' } }, 'x', 'ja-JP')).toBe('Only')
  expect(displayName(null, 'x')).toBe('x')
})
