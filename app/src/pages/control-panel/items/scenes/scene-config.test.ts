/*
 * Checks how item scenes are read from their different stored forms and how a scene is judged
 * before it is loaded. One small valid scene, `config`, underlies nearly all cases: the reading
 * tests wrap it in different parameters, and the table of reasons replaces single members after
 * `normalize` has filled in the rest. The expected slot names, capability and messages are written
 * out, so changing one of them in the code fails here.
 */
import { expect, test } from 'vitest'
import { ItemSceneConfigProtocol as protocol } from './scene-config.ts'

/**
 * Two layers and two bindings, since a scene whose counts differ is refused. The cases below break
 * one of these members at a time.
 */
const template = {
  schema: 'tvr_vts_item_scene_template_v1',
  schemaVersion: 1,
  sourceVtsVersion: '1.35.10',
  templateSha256: 'abc',
  scene: { Items: [{ Order: 1 }, { Order: 2 }] },
  bindings: [{ bindingId: 'fan' }, { bindingId: 'mug' }],
}
/**
 * The spaces around `mug` are deliberate: reading keeps them, yet checking has to match this id
 * with the template's `mug`.
 */
const bindings = [{ bindingId: 'fan' }, { bindingId: ' mug ' }]
const config = { template, bindings }

// Each row gives the parameters, the fallback and the members that differ from the common result.
// In the last row the bindings are empty although the template has two, because the template's own
// bindings are never used as paths.
test.each([
  ['a configuration', { itemSceneConfig: config }, {}, { bindings, allowSourceRelativeBindings: false }],
  ['a configuration in place of parameters', config, {}, { bindings, allowSourceRelativeBindings: false }],
  [
    'the pair of older workflows',
    { itemSceneTemplate: template, itemSceneBindings: bindings },
    {},
    { bindings, allowSourceRelativeBindings: true },
  ],
  ['a bare template', { itemSceneConfig: template }, { bindings }, { bindings, allowSourceRelativeBindings: true }],
  ['a template in place of parameters', template, {}, { bindings: [], allowSourceRelativeBindings: true }],
])('reads %s', (_shape, params, fallback, expected) => {
  expect(protocol.normalize(params, fallback)).toEqual({
    type: 'itemScene',
    template,
    includeModelSpecific: true,
    targetModelID: '',
    targetModelName: '',
    runtimeSceneName: 'TVR_LIVE_PRESET_ADVANC',
    runtimeSceneGroup: 'TVR_LIVE_PRESET_RUNTIM',
    optionalCapability: 'vts_item_scene_1_35_10',
    itemOverrides: null,
    ...expected,
  })
})

test('a record without a template is no item scene', () => {
  // Bindings alone don't make a scene, whether they are inside a configuration or beside it.
  for (const params of [null, 'x', [], {}, { itemSceneConfig: { bindings } }, { itemSceneBindings: bindings }]) {
    expect(protocol.normalize(params)).toBeNull()
    expect(protocol.fromStep({ params })).toBeNull()
  }
})

test('the members of an item scene’s configuration count more than those around it, also when they are empty', () => {
  // Null and the empty string stop the search for a value just as any other value does.
  // `includeModelSpecific: null` therefore hides the outer `false` and then reads as true, since
  // only `false` turns it off. `targetModelName` is absent here and in the parameters, so it comes
  // trimmed from the fallback.
  const given = { ...config, installReady: true, runtimeSceneName: '', includeModelSpecific: null, targetModelID: null }
  const params = { itemSceneConfig: given, targetModelID: 'inky', includeModelSpecific: false }
  expect(protocol.normalize(params, { targetModelName: ' Inky ' })).toMatchObject({
    installReady: true,
    runtimeSceneName: '',
    includeModelSpecific: true,
    targetModelID: '',
    targetModelName: 'Inky',
  })
})

test('a step’s model name is used where its configuration has none', () => {
  // The fallback comes before the step's `meta`, member by member: the id is `nimbus` from the
  // fallback, while the name, missing there, is still `Inky`.
  const step = { params: { itemSceneConfig: config }, meta: { targetModelID: 'inky', targetModelName: 'Inky' } }
  expect(protocol.fromStep(step, { targetModelID: 'nimbus' })).toMatchObject({
    targetModelID: 'nimbus',
    targetModelName: 'Inky',
  })
})

/**
 * Names only one of the two layers, which is valid: overrides needn't cover the whole scene. The
 * hash has to equal the template's `abc`.
 */
const overrides = {
  schema: 'tvr_item_scene_calibration_v1',
  sourceTemplateSha256: 'abc',
  items: [{ bindingId: 'mug' }],
}

// An empty reason means that the scene is valid; a `schemaVersion` of '1' as text passes as well.
// Rows must get past the checks for other faults: the `null` binding keeps the count at two, so
// that the missing id is reported and not the count. The added `mug` is a duplicate only because
// ids are compared without the spaces around them.
test.each([
  ['', {}],
  ['', { itemOverrides: overrides }],
  ['', { template: { ...template, schemaVersion: '1' } }],
  ['Item Scene 模板格式或 schema 不受支持', { template: { ...template, schema: 'other' } }],
  ['Item Scene 模板版本不受支持', { template: { ...template, schemaVersion: 2 } }],
  ['Item Scene 仅支持 VTube Studio 1.35.10 模板', { template: { ...template, sourceVtsVersion: '1.36.0' } }],
  ['Item Scene 模板没有可加载的挂件层', { template: { ...template, scene: { Items: [] } } }],
  ['Item Scene 模板绑定数量与挂件层不一致', { template: { ...template, bindings: [{ bindingId: 'fan' }] } }],
  ['Item Scene 运行时 bindings 必须是数组', { bindings: {} }],
  ['Item Scene 模板包含缺失或重复的 bindingId', { template: { ...template, bindings: [{ bindingId: 'fan' }, null] } }],
  ['Item Scene 运行时绑定包含缺失或重复的 bindingId', { bindings: [...bindings, { bindingId: 'mug' }] }],
  ['Item Scene 模板与运行时绑定不匹配', { bindings: [] }],
  ['Item Scene 模板与运行时绑定不匹配', { bindings: [...bindings, { bindingId: 'sign' }] }],
  ['Item Scene 必须使用启动器固定运行槽', { runtimeSceneName: '' }],
  ['挂件位置校准与当前 Item Scene 不匹配', { itemOverrides: { ...overrides, sourceTemplateSha256: '' } }],
  ['挂件位置校准包含无效或重复的挂件层', { itemOverrides: { ...overrides, items: [{ bindingId: 'sign' }] } }],
])('checking an item scene returns "%s"', (reason, change) => {
  // The change is spread last and replaces whole members, which is why the rows repeat the rest of
  // `template` or `overrides`.
  const verdict = protocol.validateRuntimeConfig({ ...protocol.normalize(config), ...change })
  expect(verdict).toEqual({ valid: reason === '', reason })
})

test('an item scene without a configuration is refused', () => {
  expect(protocol.validateRuntimeConfig(null).reason).toBe('Item Scene 配置缺失')
})
