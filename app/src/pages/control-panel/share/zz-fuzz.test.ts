/*
 * Imports damaged manifests and records how the panel copes with them. Four shares are exported
 * from a filled panel; then one member of a manifest at a time is replaced with a hostile value,
 * and the matching import runs against the fake backend. Each case looks at what the user was
 * told, at the state and at a fresh export, and then restores the starting state for the next. The
 * findings are collected in a map and printed at the end, not asserted.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { SharedAsset, ShareExport } from '../../../../bridge/control-panel.ts'
import type { WorkflowAudioClip } from '../workflow/records.ts'
import type { BundleAsset } from './bundle-assets.ts'
import { type FakeLauncher, newLauncher } from './fake-launcher.ts'

/**
 * Hoisted because the mock factories below run before ordinary top-level code and need the bridge.
 */
const { bridge } = await vi.hoisted(() => import('../../models/fake-bridge.ts'))

// Toasts go to the journal, where the test reads what the user was told.
vi.mock('../../../utils/toast.ts', () => ({
  showSuccess: (text: string) => bridge.journal.push(text),
  showWarning: (text: string) => bridge.journal.push(`warning ${text}`),
}))
vi.mock('../dialogs.ts', () => ({
  // Agrees to each question, so that no import stops here, and records the question as something
  // the user saw.
  showConfirmDialog: async (_asker: unknown, _title: string, question: string) => {
    bridge.journal.push(question)
    return true
  },
}))
vi.mock('../../../utils/loading-overlay.ts', () => ({ showLoading: () => {}, hideLoading: () => {} }))
// The text is read only when an import asks for a file, so it doesn't matter that the variable is
// declared further down.
vi.mock('./json-file.ts', () => ({ chooseJsonFile: async () => new Blob([chosenText]) }))
let chosenText = ''
/** The user ticks everything. */
vi.mock('./selection-dialog.ts', () => ({
  askWhatToShare: async () => ({ isChosen: () => true, includeAssets: true }),
}))

beforeEach(() => {
  // Keeps the output readable. The spies also keep their calls, from which the test takes the last
  // error.
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {})
})
afterEach(() => vi.restoreAllMocks())

/** What an export has handed to the backend. */
async function exportedBy(share: () => Promise<void>): Promise<Share> {
  // Has to be set before the export runs, because the export waits for this answer.
  bridge.answers.cpExportShare = { success: true, assetCount: 1, skippedCount: 0 }
  await share()
  // Earlier exports leave their calls in the list, so the last one is the one just made. The clone
  // below cuts the share off from objects that later steps may change.
  const [, given] = bridge.calls.findLast(([name]) => name === 'cpExportShare') ?? []
  return structuredClone(given) as Share
}

interface Share extends ShareExport {
  readonly manifest: { readonly type: string; readonly [member: string]: unknown }
  readonly assets: readonly BundleAsset[]
}

/** What the backend answers when it has installed everything. Names that are taken there get another. */
function installed({ manifest, assets }: Share, taken: readonly string[] = []) {
  const imported = assets.map(({ domain, id, name, fileName = '', sourcePath = '' }): SharedAsset => {
    // Only the first dot is replaced: a taken "hat.png" becomes "hat_2.png".
    const here = taken.includes(fileName) ? fileName.replace('.', '_2.') : fileName
    return { domain, id, name, fileName: here, targetPath: `here ${sourcePath}` }
  })
  const counts = { importedCount: imported.length, skippedCount: 0 }
  return { success: true, bundleType: manifest.type, manifest, imported, skipped: [], ...counts }
}

/**
 * The path serves as id, so that clips with the same file name stay apart.
 */
const clip = (path: string): Partial<WorkflowAudioClip> => ({ id: path, name: 'song.mp3', path })

/** A streamer with something in each tab, and with shows that use it. */
async function giverWithShows(): Promise<FakeLauncher> {
  const giver = await newLauncher({ items: ['hat.png', 'fan.png'], backgrounds: ['stage'] })
  const { cameraStoreInstance: cameras } = await import('../cameras/camera-store.ts')
  const { camera } = cameras.createCamera({ name: 'Close', positionX: 0.4 })
  const closeUps = cameras.createFolder('Close-ups')
  const props = giver.tab('items')._folderStore.createFolder('__global__', 'Props')
  if (!props.success || !closeUps.success) throw new Error('No folder')
  giver.tab('items')._folderStore.setMembers('__global__', props.folder.id, ['hat.png', 'fan.png'])
  cameras.addToFolder(closeUps.folder.id, camera.id)
  giver.userData.setAlias('items', 'hat.png', 'Party hat')
  giver.userData.setMeta('items', 'load:hat.png', { size: 0.3 })
  const step = (moduleId: string, type: string, targetId: string) => ({ moduleId, type, targetId })
  // Mixes single cards, folders, a wait without a target and "lost.png", which is not among the
  // items that the giver has.
  const steps = [
    step('items', 'item', 'hat.png'),
    step('items', 'itemFolder', props.folder.id),
    step('cameras', 'cameraFolder', closeUps.folder.id),
    step('backgrounds', 'background', 'stage'),
    step('expressions', 'expression', 'kohaku smile'),
    step('items', 'item', 'lost.png'),
    step('workflow', 'wait', ''),
  ]
  // Both workflows have the same name, keys and audio file name, and differ only in the folder of
  // the clip. The exports and imports therefore have to deal with clashes of all three.
  for (const path of ['C:\\slow\\song.mp3', 'C:\\fast\\song.mp3']) {
    giver.addWorkflow({ name: 'Show', steps, audios: [clip(path)], meta: { shortcut: { code: 'KeyS' } } })
  }
  return giver
}


type Path = (string | number)[]
/**
 * Lists the value itself first, as the empty path, and then its members, depth first. For { a: [1]
 * } the result is [], ['a'] and ['a', '0']; array indices come as strings.
 */
function pathsIn(value: unknown, path: Path = []): Path[] {
  if (typeof value !== 'object' || value === null) return [path]
  return [path, ...Object.entries(value).flatMap(([key, inner]) => pathsIn(inner, [...path, key]))]
}
/**
 * Returns a damaged clone and leaves the manifest as it was for the next case. The path needs at
 * least one key, since the last one is set on the object that the others lead to.
 */
function withValue(manifest: unknown, path: Path, value: unknown): unknown {
  const copy = structuredClone(manifest) as any
  let at = copy
  for (const key of path.slice(0, -1)) at = at[key]
  at[path.at(-1) as string] = value
  return copy
}
/**
 * Wrong types, empty containers, and containers whose contents are wrong.
 */
const hostile = [null, 5, 'x', [], {}, [null, 5], { id: {} , name: [] }]

test('fuzz', async () => {
  const giver = await giverWithShows()
  const { WorkflowShareService: giving } = await import('./workflows/service.ts')
  const whole = await exportedBy(giver.panel.exportControlPanelShare)
  const list = await exportedBy(() => giving.exportWorkflow(giver.tab('workflow')))
  const items = await exportedBy(() => giver.tab('items').exportTabShare('items', giver.tab('items')._shareOptions()))
  const cameras = await exportedBy(() => giver.tab('cameras').exportTabShare('cameras', giver.tab('cameras')._shareOptions()))
  const taker = await newLauncher({ items: ['hat.png', 'fan.png'], backgrounds: ['stage'] })
  const { cpStateStore } = await import('../../../services/cp-state-store.ts')
  // Taken once the taker is set up and before the first import; each case is compared with it and
  // ends by going back to it.
  const start = structuredClone(cpStateStore.state)
  const faults = new Map<string, string>()
  const note = (name: string, path: Path, value: unknown, what: string) => {
    // The same fault in the same share is kept once, with the first path and value that led to it.
    // The cut at 200 characters also merges faults that differ only after that.
    const key = `${name} ${what}`.slice(0, 200)
    if (!faults.has(key)) faults.set(key, `${path.join('.')} = ${JSON.stringify(value)}`)
  }
  let count = 0
  const seen = new Set<string>()
  for (const [name, share, run] of [
    ['whole', whole, () => taker.panel.importControlPanelShare()],
    ['list', list, () => taker.tab('workflow')._importWorkflow()],
    ['items', items, () => taker.tab('items').importTabShare('items', taker.tab('items')._shareOptions())],
    ['cameras', cameras, () => taker.tab('cameras').importTabShare('cameras', taker.tab('cameras')._shareOptions())],
  ] as const) {
    // Leaves out the manifest as a whole, which withValue can't replace, and its type, which the
    // fake backend repeats as the bundle type.
    for (const path of pathsIn(share.manifest).filter(path => path.length > 0 && path[0] !== 'type')) {
      // Numeric keys become "#", so scripts.0.name and scripts.1.name have one shape, and only the
      // first of them is tried. This keeps the number of cases down.
      const shape = name + path.map(key => (/^\d+$/.test(String(key)) ? '#' : key)).join('.')
      if (seen.has(shape)) continue
      seen.add(shape)
      for (const value of hostile) {
        count += 1
        // Emptied for each case, so that a message from an earlier one can't pass for this one's.
        bridge.journal = []
        bridge.answers.cpImportShare = installed({ ...share, manifest: withValue(share.manifest, path, value) } as Share)
        try { await run() } catch (error) { note(name, path, value, `throws ${error}`) }
        // The interface language isn't fixed here, so the message is looked for in English and
        // Chinese.
        const told = bridge.journal.filter(line => /import|导入/i.test(line)).at(-1)
        if (!told) note(name, path, value, `tells nothing ${bridge.journal}`)
        // A failure that the user hears of is noted with the start of its stack, from the last
        // argument of the latest console.error call.
        if (/Failed/.test(String(told))) {
          const error = (console.error as any).mock.calls.at(-1)?.at(-1)
          note(name, path, value, `failed: ${error?.stack?.split('\n').slice(0, 3).join(' ')}`)
          const after: any = structuredClone(cpStateStore.state)
          // An import that reports failure must leave everything but `ui` as it was.
          if (JSON.stringify({ ...after, ui: null }) !== JSON.stringify({ ...start, ui: null })) note(name, path, value, 'HALF APPLIED')
        }
        // Uses the state as the panel would afterwards, by listing, expanding and exporting.
        // Damage that the import let through without a word shows up here.
        try {
          for (const { name: label, steps, id } of taker.workflows()) if (typeof label !== 'string' || typeof id !== 'string' || !Array.isArray(steps)) note(name, path, value, 'odd workflow')
          for (const id of ['items', 'cameras', 'backgrounds', 'models', 'postfx', 'expressions'] as const) {
            for (const one of taker.tab(id).listWorkflowResources()) if (typeof one.name !== 'string' || typeof one.id !== 'string') note(name, path, value, `odd resource in ${id} ${JSON.stringify(one).slice(0, 80)}`)
            // The result doesn't matter, only whether the call throws.
            taker.tab(id)._expandShareResources(taker.tab(id).listWorkflowResources())
            for (const folder of (taker.tab(id) as any).getFolders?.() ?? []) if (typeof folder.name !== 'string') note(name, path, value, `odd folder in ${id}`)
          }
          taker.tab('workflow').store.listRootEntries()
          await exportedBy(taker.panel.exportControlPanelShare)
          if (bridge.journal.some(line => /exportFailed/.test(line))) note(name, path, value, `export fails ${bridge.journal.at(-1)}`)
        } catch (error: any) { note(name, path, value, `broken after: ${error.stack?.split('\n').slice(0, 3).join(' ')}`) }
        // Emptied and refilled in place, so that code holding this state object keeps seeing the
        // current one. The start is cloned again because the next case may change what it gets.
        for (const key of Object.keys(cpStateStore.state)) delete (cpStateStore.state as any)[key]
        Object.assign(cpStateStore.state, structuredClone(start))
        const { cameraStoreInstance: store } = await import('../cameras/camera-store.ts')
        store.state.cameras.length = 0
      }
    }
  }
  process.stdout.write(`CASES ${count}\n${[...faults].map(([what, where]) => `${where}\n    ${what}`).join('\n')}\n`)
}, 400_000)
