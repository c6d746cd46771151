/*
 * Lets one test file play several streamers in turn, with the page's launcher calls answered by
 * backend code. `useStreamers` installs a proxy as the global launcher, `newStreamer` starts a
 * simulated VTube Studio and makes it current, and `switchTo` goes back to an earlier one. The
 * proxy and `run` read `current` at call time, so a switch redirects the calls that follow. An
 * export writes to the path in `post` and an import reads from it, which is how a file passes from
 * one streamer to another.
 */
import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterAll, beforeAll, expect, vi } from 'vitest'
import type { AnyCommandRequest } from '../app/bridge/command-request.ts'
import { type BundleExportRequest, controlPanelRequests } from '../app/bridge/control-panel.ts'
import type { AnyLiveRequest } from '../app/bridge/panel/request.ts'
import { modelMove } from '../app/bridge/panel/stage.ts'
import { type FakeLauncher, newLauncher } from '../app/src/pages/control-panel/share/fake-launcher.ts'
import { CommandArguments } from '../backend/arguments.ts'
import { type CommandName, commands } from '../backend/commands/index.ts'
import { openBridge, type TestBridge } from '../backend/vts/fixtures/bridge.ts'
import { inky } from '../backend/vts/fixtures/sample-models.ts'
import { withLauncherHotkeys } from '../backend/vts/hotkey-plan.ts'
import { installationAt } from '../backend/vts/installation.ts'
import { changeModelFile, requireModelFile } from '../backend/vts/model-file.ts'
import type { UnknownRecord } from '../shared/records.ts'
import { type SimulatedVts, startSimulatedVts } from './vts/index.ts'

/** Simulates several streamers for tests, each with a real page, a real backend and a VTube Studio. */

export interface Streamer {
  readonly vts: SimulatedVts
  readonly live: TestBridge
  /**
   * Not readonly, so a test can put a new launcher here, and `switchTo` returns that one from then
   * on.
   */
  launcher: FakeLauncher
}

/** File that one streamer exports and another one imports. */
export const post = {
  file: '',
  /** Request by which the page has exported the last file. */
  exported: {} as BundleExportRequest,
}

/** The streamer whose launcher runs now. */
let current: Pick<Streamer, 'vts' | 'live'>
const streamers: Streamer[] = []

/** Sets up a test file for streamers. Call this once, before `newStreamer`. */
export function useStreamers(): void {
  beforeAll(() => {
    // Turns a row of `controlPanelRequests` into a launcher function. The row's `payload` makes a
    // record from the page's arguments, which goes to the live bridge for an `action` and to a
    // backend command otherwise. `current` is read in the inner function, so a function that the
    // page obtained earlier still reaches the streamer that is current when it is called.
    const answerBy =
      (row: AnyLiveRequest | AnyCommandRequest) =>
      async (...args: unknown[]) => {
        const payload = (row.payload as (...given: unknown[]) => UnknownRecord)(...args)
        return 'action' in row ? current.live.call(row.action, payload) : run(row.command, payload)
      }
    // These answers win over the table rows in `get`. The exports and the import take their path
    // from `post.file`, so a test has to set it first.
    const own: UnknownRecord = {
      cpExportShare(share: BundleExportRequest) {
        post.exported = share
        return run('cp-export-share', { ...share, output_path: post.file })
      },
      cpImportShare: (request: object) => run('cp-import-share', { ...request, bundle_path: post.file }),
      officialPackageExport: (request: object) => run('official-package-export', { ...request, outputPath: post.file }),
      cpPrepareItemScene: (request: UnknownRecord) => current.live.call('prepare_item_scene', request),
      cpMoveModel: (move: object) => current.live.call('move_model', { ...modelMove(move) }),
    }
    // Has to be read before the global is replaced below, because `get` falls back to it for names
    // that neither `own` nor the table answers.
    const fake = globalThis.launcher
    const get = (_target: object, name: keyof typeof controlPanelRequests) => {
      const row: object = controlPanelRequests[name] ?? {}
      const isAnswered = 'action' in row || 'command' in row
      return own[name] ?? (isAnswered ? answerBy(row as AnyCommandRequest) : Reflect.get(fake, name))
    }
    vi.stubGlobal('launcher', new Proxy({}, { get } as ProxyHandler<object>))
  })

  afterAll(async () => {
    for (const { vts, live } of streamers) {
      await live.close()
      expect(vts.crashes()).toEqual([])
      await vts.stop()
    }
  })
}

/** Runs a backend command for the current streamer. */
export async function run(name: CommandName, record: object, flags: object = {}) {
  // `flags` can replace `vts` and `mount`, but not `opts_json`, which is set after them.
  const args = new CommandArguments({ vts: current.vts.folder, mount: 'O', ...flags, opts_json: record })
  const command = await commands[name]()
  // The round trip through JSON leaves only what JSON can carry. Members that are undefined
  // disappear, for example.
  return JSON.parse(JSON.stringify(await command({ args, progress: () => {}, log: () => {} })))
}

/** Creates a streamer with these files in VTube Studio. `prepare` runs before VTube Studio starts. */
export async function newStreamer(
  files: Readonly<Record<string, string>> = {},
  prepare = async (_vts: SimulatedVts): Promise<void> => {},
): Promise<Streamer> {
  // VTube Studio stays closed until `vts.start()` below, so the hotkeys, the given files and the
  // changes by `prepare` are in place when it starts.
  const vts = await startSimulatedVts({ running: false, settings: { modelLoadTime: 20, modelLoadPause: 0 } })
  // The environment belongs to the whole process, so only one streamer's folder can be set at a
  // time.
  process.env.APPDATA = path.join(vts.folder, 'AppData')
  const live = openBridge(vts.folder)
  // Set before the launcher is made, so that launcher calls from here on reach the new streamer
  // and not the previous one.
  current = { vts, live }
  const file = await requireModelFile(installationAt(vts.folder).models, { modelID: inky })
  await changeModelFile(file, withLauncherHotkeys({ backgrounds: [], overlays: [], itemScene: true }))
  for (const [name, content] of Object.entries(files)) {
    // Names are relative to the folder that contains the items folder. A subfolder in a name has
    // to exist already, since `writeFileSync` doesn't create it.
    writeFileSync(path.join(vts.folders.items, '..', name), content)
  }
  await prepare(vts)
  await vts.start()
  // Tries again while the call rejects or reports no success, for up to 60 seconds.
  await vi.waitFor(async () => expect((await live.call('get_current_model')).success).toBe(true), 60_000)
  const streamer = { vts, live, launcher: await newLauncher() }
  const { panel } = streamer.launcher
  // A static import would be evaluated before `beforeAll` replaces the global launcher.
  const { configService } = await import('../app/src/services/config-service.ts')
  vi.spyOn(configService, 'getVtsPath').mockReturnValue(vts.folder)
  const { model } = await live.call('get_current_model')
  const { hotkeys } = await live.call('get_hotkeys')
  Object.assign(panel, { modelInfo: model, hotkeys })
  streamers.push(streamer)
  const { useTexts } = await import('../app/src/i18n/use-texts.ts')
  await useTexts('en-US')
  return streamer
}

/**
 * Makes an earlier streamer current. `current` and `APPDATA` have to change together, or a command
 * would get one streamer's VTube Studio folder along with the other's application data.
 */
export function switchTo(streamer: Streamer): FakeLauncher {
  current = streamer
  process.env.APPDATA = path.join(streamer.vts.folder, 'AppData')
  return streamer.launcher
}
