/*
 * Follows a guide draft from the saved camera through the edits of the dialog to the patch that
 * stores it. The drafts are plain objects handed from one function to the next, so the cases need
 * no rendering. They mainly guard the line between official texts and poses, which may be
 * replaced, and those of the creator, which must stay.
 */
import { expect, test, vi } from 'vitest'
import { normalizedCamera } from '../camera-record.ts'
import { blankDraft, draftOf, finished, type GuideDraft, guidePatch, withCameraName, withGuide } from './guide-draft.ts'
import { normalizedPose } from './guide-pose.ts'
import { OfficialCameraGuides } from './official-guides.ts'

// `vi.hoisted` runs this before the static imports, so the fake bridge is loaded ahead of the
// modules under test.
await vi.hoisted(() => import('../../../../services/fake-bridge.ts'))

const half = 'official:half_body'
const usual = { x: 50, y: 112, scale: 80 }

test('a framing fills in only missing names, and sets the position of the figure', () => {
  const typed: GuideDraft = { ...blankDraft, i18n: { nameI18n: { 'en-US': 'Mine', 'ja-JP': ' ' }, hintI18n: {} } }
  // The second call must replace the names that the first one filled in. They count as official
  // texts, not as typed ones, otherwise the half-body names would remain.
  const { i18n, guidePose } = withGuide(withGuide(typed, half), 'official:full_body')
  expect(i18n.nameI18n).toEqual({ 'en-US': 'Mine', 'ja-JP': '全身', 'zh-CN': '全身镜头' })
  expect(guidePose).toEqual({ x: 50, y: 56, scale: 34 })
  // An empty key resolves to no guide, so the very same texts object comes back.
  expect(withGuide(typed, '').i18n).toBe(typed.i18n)
})

test('a Chinese name goes along with the camera it was taken from, but not one that was typed', () => {
  const nameAfter = (chinese: string, before: string) => {
    const draft = { ...blankDraft, i18n: { nameI18n: { 'zh-CN': chinese }, hintI18n: {} } }
    return withCameraName(draft, before, 'Near').i18n.nameI18n['zh-CN']
  }
  // The last case has an empty name before: it never counts as a match, so a Chinese name left
  // empty is not filled while the camera is being named.
  expect([nameAfter('Far', 'Far'), nameAfter('远', 'Far'), nameAfter('', '')]).toEqual(['Near', '远', ''])
})

test('every hint fits into its field', () => {
  // These limits equal the `maxlength` values in GuideEditor. Browsers apply those to typing, not
  // to values set by script, so a longer official hint would not be cut there.
  for (const { hintI18n } of Object.values(OfficialCameraGuides.all)) {
    expect(hintI18n['zh-CN']?.length).toBeLessThanOrEqual(120)
    expect(hintI18n['en-US']?.length).toBeLessThanOrEqual(160)
    expect(hintI18n['ja-JP']?.length).toBeLessThanOrEqual(160)
  }
})

// A figure may differ by up to 0.5 and still count as official: x = 50.4 keeps the key, x = 60
// clears it. The pose is kept in both cases, and a scale of 9000 is clamped to 900.
test.each([
  ['no guide', { name: 'Far' }, '', { x: 50, y: 82, scale: 52 }],
  ['an official one', { name: 'Far', meta: { officialCameraKey: half } }, half, usual],
  ['its figure hardly moved', { cameraGuide: { key: half, pose: { ...usual, x: 50.4 } } }, half, { ...usual, x: 50.4 }],
  ['its figure moved', { cameraGuide: { key: half, pose: { ...usual, x: 60 } } }, '', { ...usual, x: 60 }],
  ['a framing that nobody knows', { cameraGuide: { key: 'official:moon' } }, '', { x: 50, y: 82, scale: 52 }],
  ['one of his own', { cameraGuide: { pose: { scale: 9000 } } }, '', { x: 50, y: 82, scale: 900 }],
])('a camera with %s opens as the creator left it', (_case, camera, officialGuideKey, guidePose) => {
  const draft = draftOf(normalizedCamera(camera))
  expect(draft).toMatchObject({ officialGuideKey, guidePose: normalizedPose(guidePose) })
})

test('stores no framing, the creator’s own or an official one', () => {
  expect(guidePatch({})).toEqual({ meta: { cameraGuideNamesExplicit: false } })

  const nameI18n = { 'zh-CN': 'Far' }
  // The blank English name is dropped and the camera's name becomes the Chinese one, which makes
  // the names explicit.
  const own = finished({ ...blankDraft, i18n: { nameI18n: { 'en-US': '  ' }, hintI18n: {} } }, 'Far')
  expect(guidePatch(own)).toEqual({
    meta: { cameraGuideNamesExplicit: true },
    nameI18n,
    cameraGuide: { layout: 'custom', pose: { x: 50, y: 82, scale: 52 }, nameI18n, namesExplicit: true },
  })

  const official = guidePatch({ ...blankDraft, officialGuideKey: half }, { source: 'official_camera_template' })
  expect(official).toMatchObject({
    source: '',
    meta: { officialCameraKey: half, cameraGuideNamesExplicit: false },
    nameI18n: {},
    cameraGuide: { key: half, safeKey: 'official_half_body', layout: 'half-body', namesExplicit: false },
  })

  // `own` has no hints, so only the camera given as second argument brings the empty record into
  // the patch.
  const emptied = guidePatch(own, normalizedCamera({ bindingHintI18n: { 'ja-JP': 'old' } }))
  expect(emptied.bindingHintI18n).toEqual({})
})
