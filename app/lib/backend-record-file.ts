import { randomBytes } from 'node:crypto'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { needsOf } from '../../shared/backend-commands.ts'
import type { BackendArguments, BackendCall } from './backend-process.ts'

/**
 * Longest JSON text that goes onto the command line. Windows limits the line to 32,767 characters, and each quotation
 * mark in the JSON takes two.
 */
const maxInlineLength = 15_000

/**
 * Puts a record that is too long for the command line into a temporary file while the command runs. Only external
 * backends need this.
 */
export async function withRecordFile<Outcome>(
  { action, args }: BackendCall,
  run: (args: BackendArguments) => Promise<Outcome>,
): Promise<Outcome> {
  const { opts_json: record, ...others } = args
  const { recordFile } = needsOf(action)
  const text = JSON.stringify(record) ?? ''
  if (text === '' || (!recordFile && text.length <= maxInlineLength)) return run(args)

  const hasFolder = recordFile === 'opts_json_file'
  const name = `cp-share-payload-${Date.now()}-${randomBytes(6).toString('hex')}.json`
  const target = hasFolder
    ? await mkdtemp(path.join(os.tmpdir(), 'live2d-official-preset-'))
    : path.join(os.tmpdir(), name)
  const file = hasFolder ? path.join(target, 'payload.json') : target
  try {
    await writeFile(file, text, { mode: 0o600 })
    return await run({ ...others, ...(hasFolder ? { opts_json_file: file } : { opts_json: `@${file}` }) })
  } finally {
    await rm(target, { recursive: true, force: true }).catch(() => {})
  }
}
