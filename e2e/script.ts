import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { replaceFileSync } from '../platform/files.ts'
import type { RecordedStart, ScriptedAnswer } from './scripted-backend.ts'
import type { DialogAnswers, DialogScript, ShownDialog } from './scripted-dialogs.ts'

/** Controls the scripted backend and the scripted dialogs from a test. */
export class BackendScript {
  readonly folder = mkdtempSync(path.join(os.tmpdir(), 'launcher-script-'))
  readonly program = path.join(import.meta.dirname, 'scripted-backend.ts')

  get env(): Record<string, string> {
    return { SCRIPT_FOLDER: this.folder }
  }

  /** Sets the answers of commands. Commands without an answer succeed. */
  answer(answers: Readonly<Record<string, ScriptedAnswer>>): void {
    // Replace the file in one step, since a command may be reading it
    replaceFileSync(path.join(this.folder, 'answers.json'), JSON.stringify(answers))
  }

  /** Starts and ends of commands, in their order. */
  get starts(): readonly RecordedStart[] {
    return this.#read<RecordedStart>('starts.jsonl')
  }

  /** Command names in the order of their starts. */
  get commands(): readonly string[] {
    return this.starts.filter(({ event }) => event === 'start').map(({ command }) => command)
  }

  get requests(): readonly { action: string; payload: Record<string, unknown> }[] {
    return this.#read('requests.jsonl')
  }

  /** Creates a folder that the launcher accepts as an installation of VTube Studio. */
  makeVts(...place: readonly string[]): string {
    const vts = path.join(this.folder, ...place)
    mkdirSync(path.join(vts, 'VTube Studio_Data'), { recursive: true })
    writeFileSync(path.join(vts, 'VTube Studio.exe'), '')
    return vts
  }

  /** Answers native dialogs until the next call. Returns the environment variables that the launcher needs for it. */
  answerDialogs(answers: DialogAnswers): Record<string, string> {
    const script: DialogScript = { answers, shownBefore: this.dialogs.length }
    // Replace the file in one step, since a dialog may be reading it
    replaceFileSync(path.join(this.folder, 'dialog-answers.json'), JSON.stringify(script))
    const programs = path.join(this.folder, 'programs')
    const zenity = path.join(programs, 'zenity')
    if (!existsSync(zenity)) {
      mkdirSync(programs, { recursive: true })
      const program = path.join(import.meta.dirname, 'scripted-dialogs.ts')
      writeFileSync(zenity, `#!/bin/sh\nexec '${process.execPath}' '${program}' "$@"\n`, { mode: 0o755 })
    }
    return { ...this.env, PATH: `${programs}:${process.env.PATH}` }
  }

  get dialogs(): readonly ShownDialog[] {
    return this.#read('dialogs.jsonl')
  }

  remove(): void {
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 })
  }

  /** The last line may be incomplete. */
  #read<Entry>(name: string): Entry[] {
    const file = path.join(this.folder, name)
    if (!existsSync(file)) return []
    const lines = readFileSync(file, 'utf8').split('\n').slice(0, -1)
    return lines.map(line => JSON.parse(line))
  }
}
