import { existsSync } from 'node:fs'
import { lstat } from 'node:fs/promises'
import path from 'node:path'
import { registerHandlers } from '../bridge/host.ts'
import {
  type BackendResult,
  type EncryptedRuntimeStatus,
  type ModelCatalogEntry,
  modelRequests,
} from '../bridge/models.ts'
import { openDokanAppsSettings, repairMissingDokan } from '../lib/dokan-repair.ts'
import { type BackendArguments, callPython } from '../lib/python-bridge.ts'
import { Registry } from '../lib/registry.ts'
import { waitForRuntimeStop } from '../lib/runtime-stop-coordinator.ts'
import {
  type ActionContext,
  beginRuntimeStopAction,
  captureRuntimeWatchdogAction,
  ensureRuntimeWatchdogAfterRuntimeAction,
  finishRuntimeStopAction,
  recoverRuntimeWatchdogAfterFailedStop,
  runtimeStopBackendArgs,
} from '../lib/runtime-watchdog.ts'
import { normalizeVirtualDrive, state } from '../lib/shared.ts'
import { checkVtsRunning } from '../lib/vts-check.ts'
import { vtsLiveBridge } from '../lib/vts-live-bridge.ts'
import { SingleFlight } from '../shared/async/single-flight.ts'
import { isRecord } from '../shared/records.ts'
import { errorText, failure } from '../shared/results.ts'
import { confirmOldModelsAndRetry } from './old-models.ts'

export { captureRuntimeWatchdogAction, ensureRuntimeWatchdogAfterRuntimeAction }

const launchAllFlow = new SingleFlight<BackendResult>()

export function register(): void {
  registerHandlers(modelRequests, {
    detectVts,
    scanModelCatalog,
    async checkVtsRunning() {
      try {
        return (await checkVtsRunning()) as BackendResult
      } catch (error) {
        return { ...failure(error), vts_running: false }
      }
    },
    ensureVtsReady: (vtsRoot, useSteam, globalEdition) =>
      runtimeAction(vtsRoot, globalEdition, { probeRuntimeOnSuccess: true }, context =>
        callPython('ensure-vts-ready', {
          ...placeOf(context),
          ...switches({ use_steam: useSteam }),
          ...edition(context),
        }),
      ),
    encryptedRuntimeStatus: vtsRoot => {
      rememberFolder(vtsRoot)
      return answered<EncryptedRuntimeStatus>(callPython('encrypted-runtime-status', commonArgs(vtsRoot)))
    },
    async prepareEncryptedRuntime(vtsRoot, globalEdition, useSteam, useSlowMode) {
      const result = await runtimeAction(vtsRoot, globalEdition, { probeRuntimeOnSuccess: true }, context =>
        alone({ resume: false }, () =>
          startRuntime('prepare-encrypted-runtime', context, { use_steam: useSteam, use_slow_mode: useSlowMode }),
        ),
      )
      return useSlowMode && result.success ? { ...result, slow_mode: true } : result
    },
    loadModelViaApi: (productName, vtsRoot, globalEdition) =>
      runtimeAction(vtsRoot, globalEdition, {}, context =>
        alone({}, () => callPython('load-model', { ...placeOf(context), product: productName, ...edition(context) })),
      ),
    launchModel: (datPath, vtsRoot, globalEdition) =>
      runtimeAction(vtsRoot, globalEdition, {}, context =>
        alone({}, () =>
          callPython('launch', { ...placeOf(context), dat: datPath, ...edition(context), ...textureSwitch() }),
        ),
      ),
    launchAllModels(vtsRoot, globalEdition, useSteam, useSlowMode) {
      return launchAllFlow.run(() =>
        runtimeAction(vtsRoot, globalEdition, {}, context =>
          alone({}, () => startRuntime('launch-all', context, { use_steam: useSteam, use_slow_mode: useSlowMode })),
        ),
      )
    },
    async repairCorruptedModel(datPath, vtsRoot, globalEdition) {
      rememberFolder(vtsRoot)
      try {
        const args = {
          ...commonArgs(vtsRoot),
          dat: String(datPath ?? ''),
          ...switches({ global_edition: globalEdition }),
        }
        return (await callPython('repair-model', args)) as BackendResult
      } catch (error) {
        return { ...failure(error), code: 'REPAIR_BACKEND_FAILED' }
      }
    },
    async checkSlowModeStatus() {
      try {
        return (await callPython('check-slow-mode')) as BackendResult
      } catch (error) {
        return { ...failure(error), enabled: false, active_models: [] }
      }
    },

    stopModel: (vtsRoot, globalEdition) => stopAction(vtsRoot, globalEdition, {}, args => waitForRuntimeStop(args)),
    resetAll: (vtsRoot, cleanVtubeHotkeys, globalEdition) =>
      stopAction(vtsRoot, globalEdition, switches({ clean_vtube_hotkeys: cleanVtubeHotkeys }), args =>
        callPython('reset', args),
      ),
    restorePreviousModels: (vtsRoot, globalEdition) =>
      stopAction(vtsRoot, globalEdition, {}, args => callPython('restore-previous', args)),
    resetModel: (modelName, vtsRoot, globalEdition) =>
      stopAction(vtsRoot, globalEdition, { model: modelName }, args => callPython('reset-model', args)),

    checkV1LauncherExists,
    repairMissingDokan,
    openDokanAppsSettings,
  })
}

async function detectVts(): Promise<BackendResult> {
  try {
    if (state.currentVtsRoot) return { success: true, vts_root: state.currentVtsRoot, method: 'command_line' }
    const saved = Registry.getVtsPath()
    if (saved && existsSync(path.join(saved, 'VTube Studio.exe'))) {
      state.currentVtsRoot = saved
      return { success: true, vts_root: saved, method: 'registry' }
    }
    const result = (await callPython('detect')) as BackendResult
    if (result.success === true && typeof result.vts_root === 'string') state.currentVtsRoot = result.vts_root
    return result
  } catch (error) {
    return failure(error)
  }
}

async function scanModelCatalog(vtsRoot: string, globalEdition: boolean): Promise<readonly ModelCatalogEntry[]> {
  rememberFolder(vtsRoot)
  try {
    const args = { ...commonArgs(vtsRoot), ...switches({ global_edition: globalEdition }) }
    const result = await callPython('scan-catalog', args)
    const list = isRecord(result) ? result.data : result
    if (Array.isArray(list)) return list
    throw new Error(isRecord(result) ? String(result.error ?? 'no list') : 'no list')
  } catch (error) {
    state.logger?.error('[scan-catalog]', errorText(error))
    return []
  }
}

/** Runs an action that can create or change the runtime, for the runtime that was meant when the request arrived. */
async function runtimeAction(
  vtsRoot: string,
  globalEdition: boolean,
  watchdog: { readonly probeRuntimeOnSuccess?: boolean },
  run: (context: ActionContext) => Promise<unknown>,
): Promise<BackendResult> {
  rememberFolder(vtsRoot)
  const context = captureRuntimeWatchdogAction(vtsRoot, globalEdition === true)
  const follow = (result: unknown) =>
    ensureRuntimeWatchdogAfterRuntimeAction(result, context.vtsRoot, context.globalEdition, {
      ...watchdog,
      actionContext: context,
    })
  try {
    const result = await run(context)
    await follow(result)
    return result as BackendResult
  } catch (error) {
    await follow({ ...failure(error), code: 'BACKEND_CALL_FAILED' })
    return failure(error)
  }
}

/** Runs an action that takes the runtime down; everything that names the runtime is fixed before it waits. */
async function stopAction(
  vtsRoot: string,
  globalEdition: boolean,
  extra: BackendArguments,
  run: (args: BackendArguments) => Promise<unknown>,
): Promise<BackendResult> {
  rememberFolder(vtsRoot)
  const stop = beginRuntimeStopAction(vtsRoot, globalEdition === true)
  const args = runtimeStopBackendArgs(stop, extra)
  const result = await answered<BackendResult>(alone({ resume: false }, () => run(args)))
  finishRuntimeStopAction(result)
  await recoverRuntimeWatchdogAfterFailedStop(result, stop)
  return result
}

function startRuntime(
  command: 'launch-all' | 'prepare-encrypted-runtime',
  context: ActionContext,
  modes: Readonly<Record<string, unknown>>,
): Promise<unknown> {
  const args = { ...placeOf(context), ...edition(context), ...switches(modes), ...textureSwitch() }
  return confirmOldModelsAndRetry(context.globalEdition, confirmed =>
    callPython(command, confirmed ? { ...args, confirm_cleanup: true } : args),
  )
}

/** Commands that load or unload models have VTube Studio to themselves. */
function alone<Answer>(options: { readonly resume?: boolean }, run: () => Promise<Answer>): Promise<Answer> {
  return vtsLiveBridge.runExclusiveOneShot(run, options)
}

async function answered<Answer>(result: Promise<unknown>): Promise<Answer> {
  try {
    return (await result) as Answer
  } catch (error) {
    return failure(error) as Answer
  }
}

function rememberFolder(vtsRoot: string): void {
  if (vtsRoot) state.currentVtsRoot = vtsRoot
}

function commonArgs(vtsRoot: string): BackendArguments {
  return {
    vts: vtsRoot || state.currentVtsRoot,
    mount: normalizeVirtualDrive(state.launcherSettings.virtualDrive),
  }
}

function placeOf(context: ActionContext): BackendArguments {
  return { vts: context.vtsRoot || state.currentVtsRoot, mount: context.mountLetter }
}

function edition(context: ActionContext): BackendArguments {
  return switches({ global_edition: context.globalEdition })
}

function textureSwitch(): BackendArguments {
  return switches({ disable_plain_textures: !state.launcherSettings.plainTextureFiles })
}

/** Bare switches are sent only when they are on. */
function switches(values: Readonly<Record<string, unknown>>): BackendArguments {
  return Object.fromEntries(Object.keys(values).flatMap(name => (values[name] ? [[name, true]] : [])))
}

async function checkV1LauncherExists(vtsRoot: string): Promise<BackendResult> {
  if (!vtsRoot) return { success: false, exists: false }
  for (const name of ['Kestrow.exe', 'launcher.exe']) {
    const file = path.resolve(vtsRoot, name)
    const found = await lstat(file).catch(() => null)
    if (found?.isFile()) return { success: true, exists: true, path: file }
  }
  return { success: true, exists: false }
}
