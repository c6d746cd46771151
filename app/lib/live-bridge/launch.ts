import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import type { UnknownRecord } from '../../../shared/records.ts'
import { backendCommandLine, endWithLauncher, spawnBackend } from '../backend-process.ts'
import { withVtsArg } from '../python-bridge.ts'
import { normalizeVirtualDrive, state } from '../shared.ts'

/** Starts the backend program as the bridge child. */
export function spawnBridgeProcess(): ChildProcessWithoutNullStreams {
  const child = spawnBackend(backendCommandLine('vts-live-bridge', withVtsArg())) as ChildProcessWithoutNullStreams
  endWithLauncher(child)
  return child
}

/** Adds the VTube Studio folder and the drive letter, so that the child needn't restart when they change. */
export function withLocation(payload: UnknownRecord): UnknownRecord {
  return {
    ...payload,
    vts: payload.vts || state.currentVtsRoot || '',
    mount: payload.mount || normalizeVirtualDrive(state.launcherSettings.virtualDrive),
  }
}
