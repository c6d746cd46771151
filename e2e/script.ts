import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { replaceFileSync } from '../platform/files.ts'
import type { RecordedStart, ScriptedAnswer } from './scripted-backend.ts'
import type { DialogAnswers, ShownDialog } from './scripted-dialogs.ts'

/** The test's side of the scripted backend and the scripted dialogs. */
export class BackendScript {
  readonly folder = mkdtempSync(path.join(os.tmpdir(), 'launcher-script-'))
  readonly program = path.join(import.meta.dirname, 'scripted-backend.ts')

  get env(): Record<string, string> {
    return { SCRIPT_FOLDER: this.folder }
  }

  /** What each command answers from now on; a command that is not named succeeds. */
  answer(answers: Readonly<Record<string, ScriptedAnswer>>): void {
    // Replaced whole: a command may read it at this moment.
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

  /** An installation of VTube Studio, as far as the launcher itself looks at it. */
  makeVts(...place: readonly string[]): string {
    const vts = path.join(this.folder, ...place)
    mkdirSync(path.join(vts, 'VTube Studio_Data'), { recursive: true })
    writeFileSync(path.join(vts, 'VTube Studio.exe'), '')
    return vts
  }

  /** Answers native dialogs in the user's place, until the next call. Gives the environment of a launcher that finds them. */
  answerDialogs(answers: DialogAnswers): Record<string, string> {
    writeFileSync(path.join(this.folder, 'dialog-answers.json'), JSON.stringify(answers))
    const programs = path.join(this.folder, 'programs')
    mkdirSync(programs, { recursive: true })
    const script = path.join(import.meta.dirname, 'scripted-dialogs.ts')
    writeFileSync(path.join(programs, 'zenity'), `#!/bin/sh\nexec '${process.execPath}' '${script}' "$@"\n`, {
      mode: 0o755,
    })
    return { ...this.env, PATH: `${programs}:${process.env.PATH}` }
  }

  get dialogs(): readonly ShownDialog[] {
    return this.#read('dialogs.jsonl')
  }

  remove(): void {
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 })
  }

  /** The last line may still be on its way. */
  #read<Entry>(name: string): Entry[] {
    const file = path.join(this.folder, name)
    if (!existsSync(file)) return []
    const lines = readFileSync(file, 'utf8').split('\n').slice(0, -1)
    return lines.map(line => JSON.parse(line))
  }
}
