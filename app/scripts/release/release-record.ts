/*
 * Completes a release whose installer is signed, and later confirms that it is still the same.
 * `finalizeRelease` writes the block map, then the release record, then the signing state with the
 * stage 'finalized'. `confirmFinalized` measures the files on disk again and compares them with
 * both the state and the record. Both describe files with the same helpers, so equal files give
 * equal objects.
 */
import { stat } from 'node:fs/promises'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { writeBlockMap } from './block-map.ts'
import { digestOf, requireFile } from './files.ts'
import { requireSignature, type Signature } from './signatures.ts'
import {
  fileOf,
  type ReleaseRecord,
  readReleaseRecord,
  type SigningState,
  writeReleaseRecord,
  writeSigningState,
} from './signing-state.ts'
import { pathsIn, ReleaseFailure, type Workshop } from './workshop.ts'

/** Writes the files that are published with a signed installer. */
export async function finalizeRelease(
  state: SigningState,
  installer: string,
  signature: Signature,
  { root, print }: Workshop,
): Promise<void> {
  print('\n[manual-signing] 已检测到有效签名，正在为签名后的安装包重新生成 blockmap……')
  // Must follow the signing, since a signature changes the installer's bytes.
  const blockMap = await writeBlockMap(installer)
  const finalizedAt = new Date().toISOString()
  const record: ReleaseRecord = {
    schemaVersion: 1,
    edition: state.edition,
    version: state.version,
    finalizedAt,
    installer: { ...(await describeInstaller(installer)), signature },
    blockmap: await describeFile(blockMap),
    innerExecutables: state.targets.map(({ role, file, signedSha256, signature: own }) => {
      // Stops before the record is written if a program lacks its digest or signature.
      if (!signedSha256 || !own) throw new Error(`${file} has not been checked`)
      return { role, file, sha256: signedSha256, signature: own }
    }),
  }
  // The record goes first: if writing it fails, the state does not claim a finished release.
  await writeReleaseRecord(root, record)
  await writeSigningState(root, {
    ...state,
    stage: 'finalized',
    finalizedAt,
    ...(state.installer && { installer: { ...state.installer, signedSha256: record.installer.sha256, signature } }),
  })
  print('\n=== 全部完成：安装包及更新校验文件均已匹配，可以发布 ===')
  print(`安装包：${installer}`)
  print(`blockmap：${blockMap}`)
  print(`校验记录：${pathsIn(root).releaseRecord}`)
}

/** Throws when a finished release no longer matches its record. */
export async function confirmFinalized(state: SigningState, workshop: Workshop): Promise<void> {
  const { root, print } = workshop
  const again = `请重新运行 npm run build:${state.edition}。`
  const installer = fileOf(root, state.installer?.file ?? '')
  await requireFile('最终安装包', installer)
  const { subject } = await requireSignature('最终安装包', installer, workshop)
  const found = await describeInstaller(installer)
  if (found.sha256 !== state.installer?.signedSha256) {
    throw new ReleaseFailure(`最终安装包在完成校验后又被修改。${again}`)
  }
  await requireFile('blockmap', `${installer}.blockmap`)
  await requireFile('校验记录', pathsIn(root).releaseRecord)
  const record = await readReleaseRecord(root)
  // `describeInstaller` returns no signature, so it is taken out here. Otherwise the strict
  // comparison would fail for every installer.
  const { signature: _, ...recorded } = record.installer
  const isSame =
    record.edition === state.edition &&
    record.version === state.version &&
    isDeepStrictEqual(recorded, found) &&
    isDeepStrictEqual(record.blockmap, await describeFile(`${installer}.blockmap`))
  if (!isSame) throw new ReleaseFailure(`安装包、blockmap 与发布校验记录不一致。${again}`)
  // Turns each program into one text such as `role|file|sha256` and sorts them, so the order of
  // the lists does not matter. This compares the record with the state and does not read the
  // programs again.
  const inner = (list: readonly { role: string; file: string; sha256?: string }[]) =>
    list.map(({ role, file, sha256 }) => [role, file, sha256].join('|')).sort()
  const signed = state.targets.map(({ role, file, signedSha256: sha256 }) => ({ role, file, sha256 }))
  if (!isDeepStrictEqual(inner(record.innerExecutables), inner(signed))) {
    throw new ReleaseFailure(`内部 EXE 与发布校验记录不一致。${again}`)
  }
  print('\n[manual-signing] 此版本已经完成签名和校验，可以直接发布。')
  print(`安装包：${installer}`)
  print(`签名证书：${subject}`)
}

async function describeInstaller(file: string) {
  return { ...(await describeFile(file)), sha512: await digestOf(file, 'sha512', 'base64') }
}

/**
 * Keeps only the base name, so a record stays valid when the project's folder moves.
 */
async function describeFile(file: string) {
  return { file: path.basename(file), size: (await stat(file)).size, sha256: await digestOf(file) }
}
