import path from 'node:path'
import { waitForEnd } from '../../platform/processes.ts'
import { delay } from '../../shared/async/time-limit.ts'
import type { AnyAnswer } from '../../shared/results.ts'
import type { Progress } from '../command.ts'
import { type Installation, installationAt, programOnPort, runningProgram } from '../vts/installation.ts'
import { readModelFile, waitUntilQuiet } from '../vts/model-file.ts'
import { loadModel } from '../vts/model-file-reload.ts'
import { refuseOutOfReach } from '../vts/out-of-reach.ts'
import { makeReady } from '../vts/readiness.ts'
import { type Session, withOneShotSession } from '../vts/session.ts'
import { startOwnCommand } from './program.ts'
import { modelIDOf } from './projection.ts'
import type { RuntimeRecord } from './record.ts'

/** How the commands of the runtime meet a VTube Studio that is running or is to run. */
export interface StageOptions {
  readonly throughSteam: boolean
  /** Also a VTube Studio that lists the models of the runtime: it is to find others. */
  readonly mustRestart: boolean
  progress(progress: Progress): void
  log(text: string): void
}

/** Starts VTube Studio, or has a running one list the models of the runtime. */
export async function showModels(vtsFolder: string, runtime: RuntimeRecord | null, options: StageOptions) {
  const installation = installationAt(vtsFolder)
  const wasRunning = (await runningProgram(installation)) !== null
  const ready = await makeReady(installation, options)
  if (!ready.success || !wasRunning || !(runtime || options.mustRestart)) return ready
  // one whose files do not tell its id is in no list, however often VTube Studio starts
  const modelIDs = runtime?.models.map(model => modelIDOf(runtime, model)).filter(Boolean) ?? []
  return restartUnlessListed(installation, modelIDs, options)
}

/** VTube Studio may look for new models only when it starts. What was on stage comes back afterwards. */
async function restartUnlessListed(
  installation: Installation,
  modelIDs: readonly string[],
  options: StageOptions,
): Promise<AnyAnswer> {
  const session = <Result>(use: (session: Session) => Promise<Result>) =>
    withOneShotSession(installation, options.log, use)
  const onStage = await session(async vts => {
    if (!(await vts.connected(5000)) || (!options.mustRestart && (await areListed(vts, modelIDs)))) return null
    return { modelID: (await vts.request('CurrentModelRequest')).modelID, port: vts.port }
  })
  if (onStage === null) return { success: true }
  options.progress({ message: '模型未加载，重启 VTS...' })
  await closeForRestart(installation, onStage.port, options.throughSteam)
  const ready = await makeReady(installation, options)
  if (!ready.success || onStage.modelID === '') return ready
  await session(async vts => {
    if (!(await vts.connected(5000))) return
    const { modelID } = await vts.request('CurrentModelRequest')
    if (modelID !== onStage.modelID) await loadModel(vts, onStage.modelID, Date.now() + 15_000)
  })
  return ready
}

/** A process of its own starts it again: ours may be ended, and VTube Studio must not stay away from the viewers. */
async function closeForRestart(installation: Installation, port: number, throughSteam: boolean): Promise<void> {
  const running = await programOnPort(installation, port)
  if (!running) return
  refuseOutOfReach(running)
  const place = ['--vts', installation.folder, '--port', String(port)]
  await startOwnCommand('restart-vts', ...place, '--use_steam', String(throughSteam))
  await waitForEnd(running, 25_000)
}

/** Takes an encrypted model off the stage, so that VTube Studio saves its settings while the model can still be reached. */
export async function clearStage(runtime: RuntimeRecord, log: (text: string) => void): Promise<void> {
  const installation = installationAt(runtime.vtsFolder)
  const folders = runtime.models.map(({ folder }) => path.join(installation.models, folder))
  if (!(await runningProgram(installation))) return
  await withOneShotSession(installation, log, async session => {
    if (!(await session.connected(3000))) return
    const model = await session.request('CurrentModelRequest')
    const file = model.modelLoaded ? await readModelFile(installation.models, model) : null
    if (!file || !folders.includes(path.dirname(file.path))) return
    await loadModel(session, '', Date.now() + 15_000)
    await waitUntilQuiet(file)
  })
}

async function areListed(session: Session, modelIDs: readonly string[]): Promise<boolean> {
  for (let attempt = 1; attempt <= 3; attempt += 1) {
    const { availableModels } = await session.request('AvailableModelsRequest')
    const listed = new Set(availableModels.map(model => model.modelID))
    if (modelIDs.every(id => listed.has(id))) return true
    await delay(300)
  }
  return false
}
