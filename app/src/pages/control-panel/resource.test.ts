/*
 * Checks how loosely shaped records become complete resources, and what the asset policy concludes
 * from such records. The first test follows one resource through `normalize` and `exportManifest`.
 * The two tables then cover single edge cases, of normalising and of sharing.
 */
import { expect, test } from 'vitest'
import { CPAssetPolicy } from './asset-policy.ts'
import { CPResourceProtocol } from './resource-protocol.ts'

test('a resource keeps what its tab adds, and normalising it again changes nothing', () => {
  // Neither the name nor the protection is set on the resource itself, so both must be found in
  // `raw`.
  const raw = { protection: { protected: true, storageMode: 'vfs' }, fileName: 'sky.png' }
  const resource = CPResourceProtocol.normalize(
    { id: 'sky', type: 'background', canTrigger: true, raw },
    { moduleId: 'backgrounds' },
  )
  expect(resource).toMatchObject({
    moduleId: 'backgrounds',
    name: 'sky.png',
    resourceKind: 'item',
    canTrigger: true,
    raw,
  })
  // Features may pass on a resource that is already complete, so a second pass must give an equal
  // one.
  expect(CPResourceProtocol.normalize(resource)).toEqual(resource)
  expect(CPResourceProtocol.exportManifest(resource).sharePolicy).toEqual({
    protectedAsset: true,
    exportMode: 'include_payload',
    payloadForm: 'encrypted',
    assetExportable: true,
  })
})

// Each expected record lists just the members that its case is about, as `toMatchObject` ignores
// the others.
test.each([
  ['an id of 0 and no name', { id: 0 }, { id: '0', type: 'resource', name: 'resource' }],
  ['a raw value that is a text', { id: 'Glow', type: 'postfx', raw: 'Glow' }, { name: 'Glow', raw: {} }],
  [
    'a workflow step',
    { targetId: 'c1', targetType: 'cameraFolder', targetName: 'Close' },
    { id: 'c1', type: 'cameraFolder', name: 'Close', resourceKind: 'folder' },
  ],
  ['a wait', { type: 'wait' }, { resourceKind: 'special' }],
  ['an early reload mark', { id: 'a', requiresReload: true }, { requireReload: true }],
])('normalises %s', (_case, given, expected) => {
  expect(CPResourceProtocol.normalize(given)).toMatchObject(expected)
})

// The two flags are independent: a references-only resource leaves its file out without being
// protected, while an encrypted one is protected and still bundled.
test.each([
  ['anything', {}, true, false],
  ['References-Only', { sharePolicy: { exportMode: 'References-Only' } }, false, false],
  ['an empty mode, which ends the search', { exportMode: '', export: 'parameters' }, false, false],
  ['an encrypted model', { raw: { source_type: 'encrypted' } }, true, true],
  ['an encrypted payload', { payload: { encrypted: true } }, true, true],
  ['a flag that says no', { isProtected: false, raw: { isProtected: true } }, true, false],
])('shares %s', (_case, resource, withFile, isProtected) => {
  expect(CPAssetPolicy.canBundleAsset(resource, { fileName: 'a.png' })).toBe(withFile)
  expect(CPAssetPolicy.isProtected(resource)).toBe(isProtected)
  // Holds for each case, also where the file itself must stay out.
  expect(CPAssetPolicy.canExportResource(resource)).toBe(true)
})
