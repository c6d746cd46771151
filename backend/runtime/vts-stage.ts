import path from 'node:path'
import { versionOf } from '../../platform/file-lookup.ts'
import { waitForEnd } from '../../platform/processes.ts'
import { readEach } from '../../platform/read-each.ts'
import { delay } from '../../shared/async/time-limit.ts'
import type { AnyAnswer } from '../../shared/results.ts'
import type { Progress } from '../command.ts'
import { ActionFailure } from '../failures.ts'
import { refusalText } from '../vts/errors.ts'
import { type Installation, installationAt, programOnPort, runningProgram } from '../vts/installation.ts'
import { readFileOnStage, waitUntilSaved } from '../vts/model-file.ts'
import { loadModel } from '../vts/model-file-reload.ts'
import { refuseOutOfReach } from '../vts/out-of-reach.ts'
import { makeReady } from '../vts/readiness.ts'
import { type Session, withOneShotSession } from '../vts/session.ts'
import { startOwnCommand } from './program.ts'
import { configurationOf, modelIDOf } from './projection.ts'
import type { RuntimeRecord } from './record.ts'

/** Options for starting VTube Studio, or restarting it when it runs. */
export interface VtsStartOptions {
  readonly throughSteam: boolean
  /** True to restart VTube Studio even if it lists all encrypted models, since it has to find others. */
  readonly mustRestart: boolean
  progress(progress: Progress): void
  log(text: string): void
}

/** Starts VTube Studio. If it already runs, restarts it unless it lists the encrypted models. */
export async function showModels(vtsFolder: string, runtime: RuntimeRecord | null, options: VtsStartOptions) {
  const installation = installationAt(vtsFolder)
  const wasRunning = (await runningProgram(installation)) !== null
  const ready = await makeReady(installation, options)
  if (!ready.success || !wasRunning || !(runtime || options.mustRestart)) return ready
  return restartUnlessListed(installation, runtime ? await modelIDsOf(runtime) : [], options)
}

/**
 * Returns the ids of the unpacked models, without those that have none: VTube Studio would not list them after a
 * restart, either.
 */
async function modelIDsOf(runtime: RuntimeRecord): Promise<readonly string[]> {
  const found = await Promise.all(runtime.models.map(model => modelIDOf(runtime, model).catch(() => '')))
  return found.filter(Boolean)
}

/**
 * Restarts VTube Studio if it doesn't list these models, since it finds new models only when it starts. Then loads the
 * model that it showed before.
 */
async function restartUnlessListed(
  installation: Installation,
  modelIDs: readonly string[],
  options: VtsStartOptions,
): Promise<AnyAnswer> {
  const session = <Result>(use: (session: Session) => Promise<Result>) =>
    withOneShotSession(installation, options.log, use)
  const onStage = await session(async vts => {
    const isConnected = await vts.connected(options.mustRestart ? maxBusyMs : 5000)
    // Without a connection, the request below fails: a restart that the user waits for must not pass for done
    if (!options.mustRestart && (!isConnected || (await areListed(vts, modelIDs)))) return null
    return { modelID: (await vts.request('CurrentModelRequest')).modelID, port: vts.port }
  })
  if (onStage === null) return { success: true }
  options.progress({ key: 'progress.startingVts', message: '模型未加载，重启 VTS...' })
  await closeForRestart(installation, onStage.port, options.throughSteam)
  const ready = await makeReady(installation, options)
  if (!ready.success || onStage.modelID === '') return ready
  await session(async vts => {
    await vts.connected(maxBusyMs)
    const { modelID } = await vts.request('CurrentModelRequest')
    if (modelID !== onStage.modelID) await loadModel(vts, onStage.modelID, Date.now() + 15_000)
  })
  return ready
}
/** VTube Studio can be busy for this long, for example while it loads a large model. */
const maxBusyMs = 60_000

/** Closes VTube Studio. A separate process starts it again, even if this one is killed meanwhile. */
async function closeForRestart(installation: Installation, port: number, throughSteam: boolean): Promise<void> {
  const running = await programOnPort(installation, port)
  if (!running) return
  refuseOutOfReach(running)
  const target = ['--vts', installation.folder, '--port', String(port)]
  await startOwnCommand('restart-vts', ...target, '--use_steam', String(throughSteam))
  await waitForEnd(running, 40_000)
}

/**
 * Unloads an encrypted model, so that VTube Studio saves its settings while the files are still there. Throws when the
 * model may still be on stage: without its files, its expressions would fail and its settings be lost.
 */
export async function unloadEncryptedModel(runtime: RuntimeRecord, log: (text: string) => void): Promise<void> {
  const installation = installationAt(runtime.vtsFolder)
  if (!(await runningProgram(installation))) return
  try {
    await withOneShotSession(installation, log, session => clearStage(session, installation, runtime))
  } catch (error) {
    // A VTube Studio that has closed meanwhile has saved the settings
    if (await runningProgram(installation)) throw error
  }
}

async function clearStage(session: Session, { models }: Installation, runtime: RuntimeRecord): Promise<void> {
  await session.connected(15_000)
  const model = await session.request('CurrentModelRequest')
  const file = model.modelLoaded ? await readFileOnStage(models, model) : null
  if (!file || !runtime.models.some(({ folder }) => path.join(models, folder) === path.dirname(file.path))) {
    // The user may have switched from an encrypted model a moment ago
    return waitUntilAllSaved(runtime, Date.now() - model.timeSinceModelLoaded)
  }
  const version = await versionOf(file.path)
  await loadModel(session, '', Date.now() + 15_000)
  const leftAt = Date.now()
  const { modelID } = await session.request('CurrentModelRequest')
  if (modelID === model.modelID) throw new ActionFailure(refusalText(modelBusy))
  await waitUntilSaved(file, version, leftAt)
}

/** Waits until VTube Studio has saved the encrypted model that left the stage at `leftAt`, whichever it was. */
async function waitUntilAllSaved(runtime: RuntimeRecord, leftAt: number): Promise<void> {
  await readEach(runtime.models, async model => {
    const file = await configurationOf(runtime, model)
    if (file) await waitUntilSaved({ path: file, modelID: '' }, await versionOf(file), leftAt)
  })
}

/**
 * Returns the id of the model that VTube Studio shows; empty without one. The model before it is saved then. Null when
 * VTube Studio runs but doesn't tell.
 */
export async function modelOnStage(runtime: RuntimeRecord): Promise<string | null> {
  const installation = installationAt(runtime.vtsFolder)
  if ((await runningProgram(installation)) === null) return ''
  try {
    return await withOneShotSession(
      installation,
      () => {},
      async session => {
        if (!(await session.connected(5000))) return null
        const { modelID, timeSinceModelLoaded } = await session.request('CurrentModelRequest')
        await waitUntilAllSaved(runtime, Date.now() - timeSinceModelLoaded)
        return modelID
      },
    )
  } catch {
    return null
  }
}

/** VTube Studio's error for a model that it can't change now, for example because one of its windows is open. */
const modelBusy = 154

async function areListed(session: Session, modelIDs: readonly string[]): Promise<boolean> {
  for (let attempt = 1; attempt <= 3; attempt += 1) {
    const { availableModels } = await session.request('AvailableModelsRequest')
    const listed = new Set(availableModels.map(model => model.modelID))
    if (modelIDs.every(id => listed.has(id))) return true
    await delay(300)
  }
  return false
}
