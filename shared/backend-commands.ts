/** What others have to know of a backend command. One without a line here needs nothing of it. */
interface Needs {
  /**
   * When the launcher ends meanwhile. `is awaited`: the user has seen it begin with files of his own. `goes on`: what it
   * changes must not stay half done, however long it takes. All others end: the next click begins a download again.
   */
  readonly atEnd?: 'is awaited' | 'goes on'
  /**
   * To start a process takes longer than its work, so the one that stays carries it out. It must do no harm when it is
   * done twice: if that process dies, a new one begins it anew.
   */
  readonly isShort?: true
  /** The installer saves the models before it ends such a process. */
  readonly holdsRuntime?: true
  /** A backend from outside finds the record in a file, which this argument names, however short it is. */
  readonly recordFile?: 'opts_json' | 'opts_json_file'
}

/** The backend's own list of commands does not compile without each of these. */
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
  stop: { holdsRuntime: true, atEnd: 'goes on' },
  reset: { holdsRuntime: true, atEnd: 'goes on' },
  'reset-model': { holdsRuntime: true, atEnd: 'goes on' },
  'restore-previous': { atEnd: 'goes on' },

  // these may restart VTube Studio, which would stay closed before the viewers' eyes
  'cp-sync-model-config': { atEnd: 'goes on' },
  'cp-write-bg-and-trigger': { atEnd: 'goes on' },

  'cp-copy-item-asset': { atEnd: 'is awaited' },
  'cp-import-assets': { atEnd: 'is awaited' },
  'cp-export-share': { atEnd: 'is awaited', recordFile: 'opts_json' },
  'cp-import-share': { atEnd: 'is awaited' },
  'cp-install-bundle-assets': { atEnd: 'is awaited' },
  'official-package-import': { atEnd: 'is awaited' },
  'official-package-export': { atEnd: 'is awaited', recordFile: 'opts_json_file' },
  'official-remote-prune': { recordFile: 'opts_json_file' },
  'official-remote-package-download': { recordFile: 'opts_json_file' },
} satisfies Readonly<Record<string, Needs>>

export function needsOf(command: string): Needs {
  return Object.hasOwn(commandNeeds, command) ? commandNeeds[command as keyof typeof commandNeeds] : {}
}
