import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type { RecordedStart, ScriptedAnswer } from './scripted-backend.ts'

/** The test's side of the scripted backend. */
export class BackendScript {
  readonly folder = mkdtempSync(path.join(os.tmpdir(), 'launcher-script-'))
  readonly program = path.join(import.meta.dirname, 'scripted-backend.ts')

  get env(): Record<string, string> {
    return { SCRIPT_FOLDER: this.folder }
  }

  /** What each command answers from now on; a command that is not named succeeds. */
  answer(answers: Readonly<Record<string, ScriptedAnswer>>): void {
    writeFileSync(path.join(this.folder, 'answers.json'), JSON.stringify(answers))
  }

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

  remove(): void {
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 })
  }

  #read<Entry>(name: string): Entry[] {
    try {
      const lines = readFileSync(path.join(this.folder, name), 'utf8').split('\n')
      return lines.filter(Boolean).map(line => JSON.parse(line))
    } catch {
      return []
    }
  }
}
