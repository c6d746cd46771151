/*
 * Packs an application that is already built into an installer marked as an unsigned test. The
 * uninstaller is built before the installer, and a bundled driver setup must equal the project's
 * own. Then the installer gets its telling name, files that belong to a release are deleted, and a
 * manifest with the digest is written beside it.
 */
import { readdir, rename, rm } from 'node:fs/promises'
import path from 'node:path'
import { isThereSync } from '../../../platform/file-lookup.ts'
import { replaceFile } from '../../../platform/files.ts'
import { digestOf, requireFile } from './files.ts'
import { buildInstaller, buildUninstaller } from './installer.ts'
import type { Product } from './products.ts'
import { pathsIn, ReleaseFailure, versionOf, type Workshop } from './workshop.ts'

/** Builds an unsigned installer for tests, with a name that says so. */
export async function packUnsignedTest(product: Product, workshop: Workshop): Promise<string> {
  const { root, print } = workshop
  const { output, driverSetup, packedDriverSetup } = pathsIn(root)
  print(`\n[unsigned-test-build] 正在生成 ${product.edition} 版未签名测试安装包……`)
  await buildUninstaller(product, workshop)
  const packed = await buildInstaller(product, workshop)
  await requireFile('测试安装包', packed)
  // Products without a driver have neither file and skip this. If just one exists, the build
  // fails, since both must be there with equal digests.
  if ([driverSetup, packedDriverSetup].some(isThereSync)) {
    await requireFile('项目 DokanSetup.exe', driverSetup)
    await requireFile('安装包内 DokanSetup.exe', packedDriverSetup)
    if ((await digestOf(driverSetup)) !== (await digestOf(packedDriverSetup))) {
      throw new ReleaseFailure('安装包内 DokanSetup.exe 与项目供应商原件不一致，已停止测试打包。')
    }
  }
  // For example, `Name Setup 2.6.0.exe` becomes `Name Setup 2.6.0-UNSIGNED-TEST.exe`. The manifest
  // below uses the new name and reads the file there for its digest.
  const installer = packed.replace(/\.exe$/, '-UNSIGNED-TEST.exe')
  await rename(packed, installer)
  await removeReleaseArtifacts(output)
  const manifest = {
    schemaVersion: 1,
    notForRelease: true,
    unsigned: true,
    edition: product.edition,
    version: versionOf(root),
    createdAt: new Date().toISOString(),
    installer: path.basename(installer),
    sha256: await digestOf(installer),
  }
  await replaceFile(path.join(output, 'UNSIGNED-TEST-BUILD.json'), `${JSON.stringify(manifest, null, 2)}\n`)
  print('\n=== 未签名测试包已完成（仅供本机测试，禁止发布）===')
  print(installer)
  print('正式发布仍必须使用 build:cn/build:global + 对应的 -finish 签名流程。')
  return installer
}

/** Deletes the files by which an updater would take the unsigned installer for a release. */
async function removeReleaseArtifacts(output: string): Promise<void> {
  // Without the signing state, a later `finish` can't take up an earlier release over these files.
  const records = ['.manual-signing-state.json', 'manual-signing-release.json']
  // Looks only at the top level of `dist`. The pattern matches names such as `Name.exe.blockmap`,
  // `latest.yml` and `latest-beta.yaml`.
  const names = (await readdir(output)).filter(
    name => records.includes(name) || /\.blockmap$|^latest.*\.ya?ml$/i.test(name),
  )
  await Promise.all(names.map(name => rm(path.join(output, name))))
}
