import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import type { UnknownRecord } from '../../shared/records.ts'
import { endWithLauncher } from '../backend-process.ts'
import { backendCommandLine, backendEnvironment, withVtsArg } from '../python-bridge.ts'
import { CONFIG, normalizeVirtualDrive, state } from '../shared.ts'

/** Starts the backend in its resident mode. */
export function spawnBridgeProcess(): ChildProcessWithoutNullStreams {
  const { program, items } = backendCommandLine('vts-live-bridge', withVtsArg())
  const child = spawn(program, items, { cwd: CONFIG.pythonWorkDir, env: backendEnvironment(), windowsHide: true })
  endWithLauncher(child)
  return child
}

/** Every request names the VTube Studio folder and the drive letter, so a change of either needs no new child. */
export function withLocation(payload: UnknownRecord): UnknownRecord {
  return {
    ...payload,
    vts: payload.vts || state.currentVtsRoot || '',
    mount: payload.mount || normalizeVirtualDrive(state.launcherSettings.virtualDrive),
  }
}
