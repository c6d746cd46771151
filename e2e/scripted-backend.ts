/*
 * Each run of this program handles one command: it records the start, looks up the answer by the
 * command's name, writes it and records the end. The command `vts-live-bridge` instead stays
 * running and gives one response to each line on standard input. All state lies in files in the
 * script folder, through which the test and the separate processes communicate.
 */
import { appendFileSync, existsSync, readFileSync } from 'node:fs'
import { createInterface } from 'node:readline'

/**
 * Replaces the backend program in tests. It records every start, and answers with the files in the folder
 * `SCRIPT_FOLDER`, which a test can change between two commands.
 */
export interface ScriptedAnswer {
  /** Lines on standard output, the result last. Objects are written as JSON. */
  readonly lines?: readonly (object | string)[]
  readonly errors?: string
  readonly exitCode?: number
  readonly delayMs?: number
  /** Runs until it is killed. */
  readonly hangs?: boolean
}

export interface RecordedStart {
  readonly command: string
  readonly items: readonly string[]
  /**
   * Ties an `end` to its `start` when several commands run at once.
   */
  readonly pid: number
  readonly event: 'start' | 'end'
}

const folder = process.env.SCRIPT_FOLDER ?? '.'
const [command = '', ...items] = process.argv.slice(2)

// Recorded before the answer is read, so a test also sees commands that hang. Those never get an
// `end`.
record('start')
if (command === 'vts-live-bridge') answerLiveRequests()
else await answer(scripted(command))

async function answer(script: ScriptedAnswer): Promise<void> {
  if (script.hangs) {
    // The idle timer keeps Node running, as a process without pending work would exit.
    setInterval(() => {}, 1000)
    return
  }
  await new Promise(resolve => setTimeout(resolve, script.delayMs ?? 0))
  if (script.errors) process.stderr.write(script.errors)
  for (const line of script.lines ?? [{ success: true }]) {
    process.stdout.write(`${typeof line === 'string' ? line : JSON.stringify(line)}\n`)
  }
  // Sets the code without calling `process.exit`, which could cut off output that is still being
  // written.
  process.exitCode = script.exitCode ?? 0
  record('end')
}

function answerLiveRequests(): void {
  if (scripted(command).hangs) {
    // With `hangs`, the bridge ignores SIGTERM and outlives the end of its input, so it takes a
    // SIGKILL to stop it. It still answers requests.
    process.on('SIGTERM', () => {})
    setInterval(() => {}, 1000)
  }
  process.stdout.write('{"type":"ready"}\n')
  createInterface(process.stdin).on('line', text => {
    const { id, command: name, payload } = JSON.parse(text)
    // A `call` is named after the action in its payload: `{ command: 'call', payload: { action:
    // 'X' } }` is answered by the entry `live:X`.
    const action = name === 'call' ? payload.action : name
    appendFileSync(`${folder}/requests.jsonl`, `${JSON.stringify({ action, payload })}\n`)
    // Uses the first line of the answer as data and ignores its other settings.
    const { lines: [data] = [{ success: true }] } = scripted(`live:${action}`)
    process.stdout.write(`${JSON.stringify({ type: 'response', id, success: true, data })}\n`)
  })
}

function scripted(name: string): ScriptedAnswer {
  const file = `${folder}/answers.json`
  // Read anew for every lookup, so a change by the test applies from the next request on.
  const answers: Record<string, ScriptedAnswer> = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {}
  return answers[name] ?? {}
}

function record(event: RecordedStart['event']): void {
  const entry: RecordedStart = { command, items, pid: process.pid, event }
  appendFileSync(`${folder}/starts.jsonl`, `${JSON.stringify(entry)}\n`)
}
