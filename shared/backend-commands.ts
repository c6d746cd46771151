/** How the launcher and the installer must treat a backend command, if it needs special treatment. */
interface Needs {
  /**
   * What happens when the launcher quits during the command. `is awaited`: the launcher waits, because the command
   * works with the user's own files. `goes on`: the command continues, because its changes must not stay incomplete.
   * All other commands are ended.
   */
  readonly onQuit?: 'is awaited' | 'goes on'
  /**
   * Runs in the resident backend process, since starting a new one takes longer than the command. The command must be
   * safe to repeat: if that process crashes, a new one runs it again.
   */
  readonly isShort?: true
  /** True when the process holds the runtime. The installer saves the models before it ends the process. */
  readonly holdsRuntime?: true
  /**
   * Argument that names a file with the record, for a backend program that replaces the launcher's own. Commands
   * without it get short records on the command line.
   */
  readonly recordFile?: 'opts_json' | 'opts_json_file'
}

/** Special treatment by command. The backend's list of commands compiles only if it contains all of these. */
export const commandNeeds = {
  detect: { isShort: true },
  'check-vts': { isShort: true },
  'ensure-vts-ready': { isShort: true },
  'scan-catalog': { isShort: true },
  'load-model': { isShort: true },
  'encrypted-runtime-status': { isShort: true },
  'runtime-mount-status': { isShort: true },
  'check-slow-mode': { isShort: true },
  'cp-co-list-presets': { isShort: true },
  'cp-co-list-windows': { isShort: true },
  'cp-co-list-displays': { isShort: true },
  'cp-get-item-anim-frames': { isShort: true },
  'cp-get-item-scene-editor': { isShort: true },
  'official-package-list': { isShort: true },
  'official-storage-info': { isShort: true },
  'official-live-preset-list': { isShort: true },
  'official-live-preset-detail': { isShort: true },
  'official-live-preset-workflow': { isShort: true },

  'prepare-encrypted-runtime': { holdsRuntime: true },
  'launch-all': { holdsRuntime: true },
  launch: { holdsRuntime: true },
  'runtime-watchdog': { holdsRuntime: true },
  'runtime-autostart': { holdsRuntime: true },
  stop: { holdsRuntime: true, onQuit: 'goes on' },
  reset: { holdsRuntime: true, onQuit: 'goes on' },
  'reset-model': { holdsRuntime: true, onQuit: 'goes on' },
  'restore-previous': { onQuit: 'goes on' },

  // These commands may restart VTube Studio. If they were ended halfway, it would stay closed while the user is live
  'cp-sync-model-config': { onQuit: 'goes on' },
  'cp-write-bg-and-trigger': { onQuit: 'goes on' },

  'cp-copy-item-asset': { onQuit: 'is awaited' },
  'cp-import-assets': { onQuit: 'is awaited' },
  'cp-export-share': { onQuit: 'is awaited', recordFile: 'opts_json' },
  'cp-import-share': { onQuit: 'is awaited' },
  'cp-install-bundle-assets': { onQuit: 'is awaited' },
  'official-package-import': { onQuit: 'is awaited' },
  'official-package-export': { onQuit: 'is awaited', recordFile: 'opts_json_file' },
  'official-remote-prune': { recordFile: 'opts_json_file' },
  'official-remote-package-download': { recordFile: 'opts_json_file' },
} satisfies Readonly<Record<string, Needs>>

export function needsOf(command: string): Needs {
  return Object.hasOwn(commandNeeds, command) ? commandNeeds[command as keyof typeof commandNeeds] : {}
}
