/*
 * Keeps two JSON records in `dist`: the state that carries a release from one signing command to
 * the next, and the final record with digests and signatures. The types are inferred from the
 * schemas, so a field has to be changed in the schema alone. Reading validates a record, while
 * writing relies on the types. Files to sign are recorded relative to the project with
 * backslashes, which `fileOf` turns back into paths of the current system.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import * as v from 'valibot'
import { replaceFile } from '../../../platform/files.ts'
import { errorText } from '../../../shared/results.ts'
import { pathsIn, ReleaseFailure } from './workshop.ts'

const signature = v.object({ status: v.string(), statusMessage: v.string(), subject: v.string() })
const edition = v.picklist(['cn', 'global'])

/** A program or library that has a signature of its own. */
const target = v.object({
  role: v.string(),
  label: v.string(),
  file: v.string(),
  beforeSha256: v.string(),
  beforeSignature: signature,
  signedSha256: v.optional(v.string()),
  signature: v.optional(signature),
})

/**
 * The optional fields are absent until their step is done, so code that reads them has to allow
 * for that. A record with another `schemaVersion` is rejected, and `v.object` drops unknown keys,
 * so a field that is missing here is lost when a state is read and written again.
 */
const signingState = v.object({
  schemaVersion: v.literal(2),
  /** "inner-ready", "uninstaller-ready", "installer-ready" or "finalized". */
  stage: v.string(),
  edition,
  version: v.string(),
  productName: v.string(),
  preparedAt: v.string(),
  unpackedRoot: v.string(),
  targets: v.array(target),
  innerSignedAt: v.optional(v.string()),
  installer: v.optional(
    v.object({
      file: v.string(),
      beforeSha256: v.string(),
      beforeSignature: signature,
      signedSha256: v.optional(v.string()),
      signature: v.optional(signature),
    }),
  ),
  finalizedAt: v.optional(v.string()),
})

const releaseRecord = v.object({
  schemaVersion: v.literal(1),
  edition,
  version: v.string(),
  finalizedAt: v.string(),
  installer: v.object({ file: v.string(), size: v.number(), sha256: v.string(), sha512: v.string(), signature }),
  blockmap: v.object({ file: v.string(), size: v.number(), sha256: v.string() }),
  innerExecutables: v.array(v.object({ role: v.string(), file: v.string(), sha256: v.string(), signature })),
})

export type SigningTarget = v.InferOutput<typeof target>
export type SigningState = v.InferOutput<typeof signingState>
export type ReleaseRecord = v.InferOutput<typeof releaseRecord>

/** Reads how far a release has come. The state is stored, since a person signs the files between two commands. */
export async function readSigningState(root: string): Promise<SigningState> {
  const text = await readFile(pathsIn(root).signingState, 'utf8').catch((error: NodeJS.ErrnoException) => {
    // Only a missing file means that no build was run. Other errors, such as denied access, are
    // passed on as they are.
    if (error.code !== 'ENOENT') throw error
    throw new ReleaseFailure('找不到签名阶段记录。请先运行 npm run build:cn 或 npm run build:global。')
  })
  // Broken JSON or a wrong shape throws an ordinary error, not a `ReleaseFailure`, so `runRelease`
  // prints it with its stack.
  return v.parse(signingState, JSON.parse(text))
}

export function writeSigningState(root: string, state: SigningState): Promise<void> {
  return writeRecord(pathsIn(root).signingState, state)
}

/**
 * Unlike the signing state, any problem with this record becomes a `ReleaseFailure`, whether the
 * file is missing, is broken JSON or doesn't match the schema.
 */
export async function readReleaseRecord(root: string): Promise<ReleaseRecord> {
  try {
    return v.parse(releaseRecord, JSON.parse(await readFile(pathsIn(root).releaseRecord, 'utf8')))
  } catch (error) {
    throw new ReleaseFailure(`校验记录无法读取：${errorText(error)}`)
  }
}

export function writeReleaseRecord(root: string, record: ReleaseRecord): Promise<void> {
  return writeRecord(pathsIn(root).releaseRecord, record)
}

/** Returns a file's path relative to the project, with backslashes on every system. */
export function recordedPath(root: string, file: string): string {
  // For example, `dist/win-unpacked/resources/backend/backend.exe` is recorded as
  // `dist\win-unpacked\resources\backend\backend.exe`.
  return path.relative(root, file).replaceAll('/', '\\')
}

/**
 * Reverses `recordedPath`. It splits at the backslashes itself, because `path.join` on Linux would
 * take them for part of a file name.
 */
export function fileOf(root: string, recorded: string): string {
  return path.join(root, ...recorded.split('\\'))
}

function writeRecord(file: string, record: object): Promise<void> {
  return replaceFile(file, `${JSON.stringify(record, null, 2)}\n`)
}
