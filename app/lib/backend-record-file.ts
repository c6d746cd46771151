import { randomBytes } from 'node:crypto'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { needsOf } from '../../shared/backend-commands.ts'
import type { BackendArguments, BackendCall } from './backend-process.ts'

/** A Windows command line ends at 32,767 characters, and each quotation mark of a record takes two of them. */
const longestInline = 15_000

/** For a backend from outside: a record that its command line cannot hold lies in a file while the command runs. */
export async function withRecordFile<Outcome>(
  { action, args }: BackendCall,
  run: (args: BackendArguments) => Promise<Outcome>,
): Promise<Outcome> {
  const { opts_json: record, ...others } = args
  const { recordFile } = needsOf(action)
  const text = JSON.stringify(record) ?? ''
  if (text === '' || (!recordFile && text.length <= longestInline)) return run(args)

  const hasFolder = recordFile === 'opts_json_file'
  const name = `cp-share-payload-${Date.now()}-${randomBytes(6).toString('hex')}.json`
  const place = hasFolder
    ? await mkdtemp(path.join(os.tmpdir(), 'live2d-official-preset-'))
    : path.join(os.tmpdir(), name)
  const file = hasFolder ? path.join(place, 'payload.json') : place
  try {
    await writeFile(file, text, { mode: 0o600 })
    return await run({ ...others, ...(hasFolder ? { opts_json_file: file } : { opts_json: `@${file}` }) })
  } finally {
    await rm(place, { recursive: true, force: true }).catch(() => {})
  }
}
