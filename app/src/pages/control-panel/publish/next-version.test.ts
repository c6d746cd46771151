/*
 * Exports packages to a real zip, one version after another, and compares what the versions
 * contain. The form logic, the export and the reading of saved scenes are real, while the drawing
 * of the dialog, toasts and the loading overlay are replaced. `publish` sets the choices for the
 * next dialog, runs the export and reads the result back. All exports write to the same
 * `outputPath` and share the `dialog` object, so they must run one after the other.
 */
import { copyFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { strFromU8, unzipSync } from 'fflate'
import * as v from 'valibot'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { exportPackage, exportRequest } from '../../../../../backend/packages/export.ts'
import type { PackageManifest } from '../../../../../backend/packages/manifest.ts'
import { installationAt } from '../../../../../backend/vts/installation.ts'
import { readSavedScenes } from '../../../../../backend/vts/item-scene-library.ts'
import { recordOf } from '../../../../../shared/records.ts'
import { writeSnowScene } from '../../../../../simulators/services/live-presets/snow-scene.ts'
import { makeSampleFolder } from '../../../../../simulators/vts/sample-folder.ts'
import { defaultSettings } from '../../../../../simulators/vts/settings.ts'
import { type FakeLauncher, newLauncher } from '../share/fake-launcher.ts'
import { normalizedScript } from '../workflow/normalize.ts'
import type { WorkflowScript } from '../workflow/workflow-records.ts'
import type { PublishForm } from './dialog/publish-form.ts'

/** Publishes several versions of a package through the real dialog logic, without drawing the dialog. */

const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

vi.mock('../../../utils/toast.ts')
vi.mock('../../../utils/loading-overlay.ts', () => ({ showLoading: () => {}, hideLoading: () => {} }))
/**
 * Has to be hoisted, because Vitest moves `vi.mock` above the imports and the factory below refers
 * to this object. `publish` replaces `decide` before each export.
 */
const dialog = vi.hoisted(() => ({ decide: (_form: PublishForm): void => {} }))
vi.mock('./dialog/publish-dialog.ts', () => ({
  // Plays the creator: opens the real form, lets the test change it, and returns its options as if
  // the dialog had been confirmed. Each call makes a new form, so choices from an earlier version
  // are there only if the program has kept them.
  async showLivePresetPublishDialog(...given: Parameters<typeof import('./dialog/open-form.ts').openForm>) {
    const form = (await import('./dialog/open-form.ts')).openForm(...given)
    dialog.decide(form)
    return form.options()
  },
}))

/**
 * Serves as VTube Studio's folder and also holds the exported package. The tests share it, so
 * files written by one are still there in the next.
 */
const folder = mkdtempSync(path.join(os.tmpdir(), 'creator-'))
const installation = installationAt(folder)
const outputPath = path.join(folder, 'package.zip')
afterAll(() => rmSync(folder, { recursive: true }))

beforeAll(() => {
  vi.stubGlobal('BUILD_EDITION', 'cn')
  makeSampleFolder(folder, 8001, defaultSettings)
  const { items } = installation
  // Both new names shrink to the same readable id, `items__1_png_`, as their other characters are
  // not kept. Only the hash at the end tells the two assets apart.
  copyFileSync(path.join(items, 'mug.png'), path.join(items, 'ライト1.png'))
  copyFileSync(path.join(items, 'fan.png'), path.join(items, 'ステージ1.png'))
  const fake = globalThis.launcher
  const real: Readonly<Record<string, unknown>> = {
    // The request goes through the backend's own schema, so a malformed one fails here. The path
    // is fixed, which spares the test a dialog for saving.
    officialPackageExport: async (request: object) => {
      return { success: true, ...(await exportPackage(v.parse(exportRequest, { ...request, outputPath }), () => {})) }
    },
    // Reads the scenes from disk at each call, so a scene file changed by a test shows up in the
    // next fetch.
    cpGetItems: async () => {
      return { ...recordOf(bridge.answers.cpGetItems), itemScenes: await readSavedScenes(installation, true) }
    },
  }
  // Functions in `real` win, and other names go to the fake launcher. The lookup happens at each
  // access, so answers that the fake gets later are found too.
  vi.stubGlobal(
    'launcher',
    new Proxy({} as typeof fake, { get: (_target, name) => real[String(name)] ?? Reflect.get(fake, name) }),
  )
})

/**
 * The item names are those of the pictures that `beforeAll` copied, and `getVtsPath` leads to the
 * same folder. The profile is that of a signed-in creator.
 */
async function newCreator(): Promise<FakeLauncher> {
  const launcher = await newLauncher({ items: ['ライト1.png', 'ステージ1.png'], backgrounds: ['beach'] })
  const { configService } = await import('../../../services/config-service.ts')
  vi.spyOn(configService, 'getVtsPath').mockReturnValue(folder)
  const { accountPage } = await import('../../account/account-page.ts')
  accountPage.profile = { user: { user_id: 7, is_creator: true } }
  return launcher
}

interface Package {
  readonly manifest: PackageManifest
  /** Assets, presets and steps with all ids by which streamers' launchers find them. */
  readonly facts: readonly string[]
}

/**
 * Checks the journal before it reads the zip. After a failed export, the file of the previous
 * version could otherwise pass for the new one.
 */
async function publish({ tab }: FakeLauncher, decide: (form: PublishForm) => void): Promise<Package> {
  dialog.decide = decide
  const { exportLivePresetPackage } = await import('./publisher.ts')
  await exportLivePresetPackage(tab('workflow'))
  expect(bridge.journal.at(-1)).toBe('success publish.done')
  const files = unzipSync(readFileSync(outputPath))
  // A file that is not in the zip reads as empty text, on which `JSON.parse` throws, so the test
  // fails instead of going on without data.
  const read = (name: string) => JSON.parse(strFromU8(files[name] ?? new Uint8Array()))
  const manifest = read('manifest.json') as PackageManifest
  const assets = manifest.assets.map(({ assetId, payload, title, configData }) => {
    // Scenes show their layers, and other assets the start of their hash, so a fact changes with
    // the content. For encrypted assets only the title, id and protection are compared.
    const content = layersOf(configData) || payload.sha256.slice(0, 4)
    return `${title}: ${assetId} ${payload.encrypted ? 'encrypted' : content}`
  })
  const presets = manifest.livePresets.flatMap(({ livePresetId, title, workflowPath }) => {
    // Finds the workflow by the path in the manifest, which also proves that the archive has it
    // there.
    const { steps } = read(workflowPath) as WorkflowScript
    const uses = steps.map(({ id, meta, params }) => {
      return `${title}, ${id}: ${meta.assetId} ${layersOf(params.itemSceneConfig)}`.trim()
    })
    return [`${title}: ${livePresetId}`, ...uses]
  })
  return { manifest, facts: [...assets, ...presets] }
}

/** Returns the layers of an item scene. Empty for other steps. */
function layersOf(scene: unknown): string {
  // An array in a template string is joined by commas: orders 30 and 3 give `on 30,3`.
  const { Items } = recordOf(recordOf(recordOf(scene).template).scene)
  return Array.isArray(Items) ? `on ${Items.map(({ Order }) => Order)}` : ''
}

// Facts that both versions share cancel out, so the two lists at the end have only what may
// differ: the scene's layers, the new item and the new preset. An id or protection that was not
// kept would show up in them.
test('the next version of a package keeps ids, protection and presets, and has changes made while the dialog was open', async () => {
  writeSnowScene(installation)
  const creator = await newCreator()
  const { tab, addWorkflow } = creator
  // Fetches the scene that was just written to disk, before `resolveResource` looks for it.
  await tab('items')._fetchItems({ force: true })
  const { workflowCreateStepFromResource } = await import('../workflow/step-factory.ts')
  const { catalog } = tab('workflow')
  const scene = catalog.resolveResource('items', 'Snowfall', 'itemScene')
  if (!scene) throw new Error('No scene')
  // The target also serves as the step's id. The second step with the same item therefore needs an
  // id of its own, `once more`.
  const step = (moduleId: string, type: string, targetId: string, more: object = {}) => {
    return { id: targetId, moduleId, type, targetId, ...more }
  }
  const show = addWorkflow({
    name: 'Show',
    steps: [
      step('items', 'item', 'ライト1.png'),
      step('items', 'item', 'ライト1.png', { id: 'once more', startMs: 900 }),
      step('backgrounds', 'background', 'beach'),
      { ...workflowCreateStepFromResource(scene, 'items', catalog), id: 'Snowfall' },
    ],
  })
  // The protection is chosen in this version only. The next one does not repeat it, so the
  // background stays encrypted only if the choice was kept.
  const first = await publish(creator, form => form.assets.choose('backgrounds_beach', 'encrypted-vfs'))

  // The package is now installed for streamers and for its creator
  const { manifest: installed } = first
  const list = { packages: [installed], livePresets: [] }
  // Goes in front, so each old step moves by one place and an id that depended on the place would
  // change. It bypasses `addWorkflow` and is therefore normalized here.
  show?.steps.unshift(normalizedScript({ steps: [step('items', 'item', 'ステージ1.png')] }).steps[0] as never)
  addWorkflow({ name: 'Encore', steps: [step('backgrounds', 'background', 'beach')] })
  // Moves the date one day ahead. Only `Date` is faked, because the export still waits for real
  // file access and timers.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 86_400_000 })
  const next = await publish(creator, form => {
    // The list of installed packages arrives when the form is already open, and must not undo or
    // confuse what the form shows.
    form.applyInstalledList(list)
    const before = form.scripts.filter(({ name }) => name === 'Show')
    // Unticking the published preset reports it as lost. Ticking it again must bring it back under
    // its old id.
    form.tick(before, false)
    expect(form.lostPresets()).toEqual(['Show'])
    form.tick(before, true)
    // Moves a layer from 30 to -7 after the form has opened. The export has the new value only if
    // it reads the scenes again after the dialog.
    const file = path.join(installation.itemScenes, 'Snowfall.itemscene.json')
    writeFileSync(file, readFileSync(file, 'utf8').replace('"Order":30', '"Order":-7'))
  })
  vi.useRealTimers()
  expect([next.manifest.packageId, next.manifest.version]).toEqual([installed.packageId, '1.0.1'])
  // Equal facts would cancel each other out in the comparison below and could hide a missing one.
  expect(new Set(next.facts).size).toBe(next.facts.length)
  // Returns the facts that `others` lacks. A hash of 16 hex digits, with the four digits of the
  // content behind it, becomes `…`, so that the expected texts need no hashes.
  const only = (facts: readonly string[], others: readonly string[]) =>
    facts.filter(fact => !others.includes(fact)).map(fact => fact.replace(/_[0-9a-f]{16}( [0-9a-f]{4}$)?/, '_…'))
  expect(only(first.facts, next.facts)).toEqual([
    'Snowfall: itemscenes_… on 30,3',
    'Show, Snowfall: itemscenes_… on 30,3',
  ])
  expect(only(next.facts, first.facts)).toEqual([
    'ステージ1.png: items__1_png_…',
    'Snowfall: itemscenes_… on -7,3',
    'Show, ステージ1.png: items__1_png_…',
    'Show, Snowfall: itemscenes_… on -7,3',
    'Encore: encore',
    'Encore, beach: backgrounds_beach',
  ])
}, 60_000)

test('a preset that one version left out returns with its old id once its creator ticks it again', async () => {
  const creator = await newCreator()
  const encore = creator.addWorkflow({ name: 'Encore' })
  const show = creator.addWorkflow({ name: 'Show' })
  if (!encore || !show) throw new Error('No workflows')
  // Makes `Show` the workflow for which the dialog opens. `Encore` is then in the package only if
  // the test ticks it.
  creator.tab('workflow').store.setActiveScriptId(show.id)
  const presetsOf = ({ manifest }: Package) =>
    manifest.livePresets.map(({ livePresetId, title, authorNote }) => [title, livePresetId, authorNote])
  const first = await publish(creator, form => {
    form.tick([encore], true)
    form.setPresetField(encore, 'authorNote', 'Wave!')
  })
  const without = await publish(creator, form => form.tick([encore], false))
  expect(presetsOf(without)).toEqual(presetsOf(first).filter(([title]) => title === 'Show'))
  // An id made from the new name would differ from the old one, so the old id can only come from
  // what was remembered.
  encore.name = 'Last song'
  // Gets one entry for each dialog, so `[[]]` below also proves that `decide` ran exactly once.
  const lost: (readonly string[])[] = []
  const again = await publish(creator, form => {
    lost.push(form.lostPresets())
    expect(form.ticked).toEqual([show])
    form.tick([encore], true)
  })
  expect(lost).toEqual([[]])
  // Leaves out the titles, since one was changed. The ids and the note `Wave!` must be those of
  // the first version.
  expect(presetsOf(again).map(([, ...kept]) => kept)).toEqual(presetsOf(first).map(([, ...kept]) => kept))
}, 60_000)

test('a workflow that was open while another one was published gets its own preset id', async () => {
  const creator = await newCreator()
  const open = creator.addWorkflow({ name: 'Open' })
  creator.addWorkflow({ name: 'Encore' })
  // The dialog opens for `Open` both times, although the first package has only `Encore`. The id
  // of that first preset must not pass to `Open`.
  creator.tab('workflow').store.setActiveScriptId(open?.id ?? null)
  const only = (name: string) => (form: PublishForm) => {
    // Clears the form's own ticks first, so that exactly one workflow is published.
    form.tick(form.scripts, false)
    form.tick(
      form.scripts.filter(script => script.name === name),
      true,
    )
  }
  expect((await publish(creator, only('Encore'))).facts).toEqual(['Encore: encore'])
  expect((await publish(creator, only('Open'))).facts).toEqual(['Open: open'])
}, 60_000)
