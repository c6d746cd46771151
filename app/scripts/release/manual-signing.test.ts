/*
 * Exercises the signing workflow on tiny programs with certificates made for the run, while the
 * test plays the person who signs. The costly fixtures are made once and shared; each test then
 * gets its own project folder. Tests that need a signature in the middle of a command start it
 * without awaiting it, watch the stage in the state file, and sign when the expected file is
 * ready. Others use very short waits to stop the command at a chosen stage and continue from
 * there.
 */
import { appendFileSync, copyFileSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { installDebianPackages } from '../setup.mjs'
import { isTrustedVendor } from './driver-setup.ts'
import { digestOf } from './files.ts'
import { makeAuthority } from './fixtures/certificates.ts'
import { makeStandIn } from './fixtures/stand-in.ts'
import { makeTinyApplication } from './fixtures/tiny-application.ts'
import { finalize, finish, innerTargets, prepare } from './manual-signing.ts'
import { products } from './products.ts'
import { signFile } from './signatures.ts'
import { packUnsignedTest } from './unsigned-test-build.ts'
import { installerOf, pathsIn, type Signing, type Workshop, workshopFrom } from './workshop.ts'

/** Tests releases in which a person signs the files with a separate tool between two commands. */

const home = mkdtempSync(path.join(os.tmpdir(), 'signing-'))
const program = path.join(home, 'program.exe')
const product = products.cn
const printed: string[] = []
let person: Signing
let elliptic: Signing
let workshop: Workshop
let root = ''
let count = 0

// The order matters: signing changes the driver setup's bytes, so its expected digest is taken
// after it was signed. The wait of 0.5 minutes gives each signature 30 seconds.
beforeAll(async () => {
  installDebianPackages(['nsis', 'osslsigncode'])
  const authority = await makeAuthority(home)
  person = await authority.issue('Tavrin')
  elliptic = await authority.issue('Elliptic', 'ec')
  await makeStandIn(program, '1.2.3.0')
  copyFileSync(program, path.join(home, 'DokanSetup.exe'))
  await signFile(path.join(home, 'DokanSetup.exe'), 'Driver', await authority.issue('LEOSAC'))
  workshop = {
    ...workshopFrom({}),
    compression: 'none',
    authorities: authority.file,
    driverSetupDigest: await digestOf(path.join(home, 'DokanSetup.exe')),
    signatureWaitMinutes: 0.5,
    print: line => printed.push(line),
  }
}, 300_000)
afterAll(() => rmSync(home, { recursive: true }))

beforeEach(async () => {
  // A new folder for each test keeps the state file and signatures of one test out of the next.
  root = path.join(home, `project-${count++}`)
  workshop = { ...workshop, root }
  await makeTinyApplication(root, product, program)
  copyFileSync(path.join(home, 'DokanSetup.exe'), pathsIn(root).driverSetup)
  copyFileSync(path.join(home, 'DokanSetup.exe'), pathsIn(root).packedDriverSetup)
  // Emptied in place, because the workshop's print function holds on to this same array.
  printed.length = 0
})

const installer = () => installerOf(root, product, '1.2.3')
const sign = (file: string) => signFile(file, product.productName, person)
const nativeModule = () => path.join(pathsIn(root).application, 'node_modules', 'native.node')
/**
 * Signs the same list that prepare records, one file after another.
 */
const signPrograms = async () => {
  for (const { file } of await innerTargets(product, root)) await sign(file)
}
/** Waits for the uninstaller, which is built after the programs were signed, and signs it. */
async function signUninstaller(): Promise<void> {
  // Reading the stage throws while the state file can't be read or parsed; waitFor simply tries
  // again until its 60 seconds are over.
  await vi.waitFor(() => expect(stage()).toBe('uninstaller-ready'), 60_000)
  await sign(pathsIn(root).uninstaller)
  await vi.waitFor(() => expect(stage()).toBe('installer-ready'), 60_000)
}
const stage = () => JSON.parse(readFileSync(pathsIn(root).signingState, 'utf8')).stage

test('a release goes from hand to hand and ends with records that fit the signed installer', async () => {
  // These refusals follow the stages: no state file yet, then a finalize that comes too early,
  // then the wrong edition, then programs without signatures. None of them moves the stage on, so
  // the release can continue below.
  await expect(finish('cn', workshop)).rejects.toThrow('找不到签名阶段记录')
  await prepare(product, workshop)
  await expect(finalize('cn', workshop)).rejects.toThrow('当前阶段为 inner-ready')
  await expect(finish('global', workshop)).rejects.toThrow('不能使用 npm run build:global-finish')
  await expect(finish('cn', workshop)).rejects.toThrow('启动器主程序 的 Authenticode 签名无效（NotSigned）')

  await signPrograms()
  // Not awaited here, since the command returns only after the two signatures that the next lines
  // supply.
  const finishing = finish('cn', workshop)
  await signUninstaller()
  await sign(installer())
  await finishing
  const record = JSON.parse(readFileSync(pathsIn(root).releaseRecord, 'utf8'))
  expect(record).toMatchObject({
    edition: 'cn',
    installer: { file: path.basename(installer()), sha256: await digestOf(installer()) },
    blockmap: { sha256: await digestOf(`${installer()}.blockmap`) },
  })
  // The order is that of the targets: the three main programs, the other libraries, and last the
  // uninstaller, which is appended once it is built. The driver setup is missing because it keeps
  // its vendor's signature.
  const names = record.innerExecutables.map(({ file }: { file: string }) => path.win32.basename(file))
  expect(names).toEqual([
    'Tavrin启动器.exe',
    'backend.exe',
    'DokanVFS.exe',
    'native.node',
    'System.dll',
    'nsDialogs.dll',
    'uninstaller.exe',
  ])

  // On a finalized release, finish merely confirms the records again. One byte added to the block
  // map is then enough to make the same check fail.
  await finish(undefined, workshop)
  expect(printed.at(-1)).toBe('签名证书：CN=Tavrin, O=Tavrin')
  appendFileSync(`${installer()}.blockmap`, 'x')
  await expect(finalize('cn', workshop)).rejects.toThrow('与发布校验记录不一致')
})

test('the release stops waiting for signatures after its timeout, and continues with the next command', async () => {
  await prepare(product, workshop)
  await signPrograms()
  // 0.01 minutes are 600 ms, less than the 2 seconds between two checks, so an unsigned file is
  // looked at once at most before the command gives up.
  const hasty = { ...workshop, signatureWaitMinutes: 0.01 }
  await expect(finish('cn', hasty)).rejects.toThrow('等待签名超过 0.01 分钟')
  // The next run finds this signature at its first check, builds the installer, and then times out
  // on that instead.
  await sign(pathsIn(root).uninstaller)
  await expect(finish('cn', hasty)).rejects.toThrow('等待签名超过 0.01 分钟')
  await expect(finalize('cn', workshop)).rejects.toThrow('最终安装包 的 Authenticode 签名无效')
  await sign(installer())
  await finalize('cn', workshop)
  expect(stage()).toBe('finalized')
})

test('a version that is raised while the installer is signed is not released as the old one', async () => {
  await prepare(product, workshop)
  await signPrograms()
  const finishing = finish('cn', workshop)
  await signUninstaller()
  writeFileSync(path.join(root, 'package.json'), '{"version": "1.2.4"}')
  // The signature itself is accepted; the version is compared again afterwards, when finalize
  // rereads the state. The expectation is attached before the signing ends, so the rejection never
  // goes unhandled.
  await Promise.all([sign(installer()), expect(finishing).rejects.toThrow('版本或国内/海外配置已经变化')])
  expect(stage()).toBe('installer-ready')
})

// Each case holds its name, a change made between two runs of finish, and a part of the expected
// message.
test.each<[string, () => Promise<void> | void, string]>([
  [
    'another version',
    () => writeFileSync(path.join(root, 'package.json'), '{"version": "1.2.4"}'),
    '版本或国内/海外配置已经变化',
  ],
  ['a program that was signed again', () => sign(pathsIn(root).backend), '后端程序 在安装包生成后又被修改'],
  [
    'a library that is not signed',
    () => copyFileSync(program, nativeModule()),
    '组件 native.node 的 Authenticode 签名无效',
  ],
  ['a certificate of a kind that Windows refuses', () => signFile(nativeModule(), 'x', elliptic), '不是 RSA 证书'],
  ['a driver setup with our signature', () => sign(pathsIn(root).packedDriverSetup), '不要给 DokanSetup.exe 重新签名'],
  ['a driver setup that nobody has reviewed', () => sign(pathsIn(root).driverSetup), '不是经过审核的'],
])('the release stops at %s', async (_, change, message) => {
  await prepare(product, workshop)
  await signPrograms()
  // A wait of 60 ms leaves the release at uninstaller-ready with the digests of the signed
  // programs recorded. The changes below are therefore measured against these digests, not against
  // the unsigned files.
  await expect(finish('cn', { ...workshop, signatureWaitMinutes: 0.001 })).rejects.toThrow('等待签名')
  await change()
  await expect(finish('cn', workshop)).rejects.toThrow(message)
})

// Here the digest taken by prepare is already that of the signed file. A valid signature isn't
// enough, as the content must also differ from what was recorded.
test('a signature from before the release does not count', async () => {
  await signPrograms()
  await prepare(product, workshop)
  await expect(finish('cn', workshop)).rejects.toThrow('启动器主程序 内容没有变化')
})

test('an unsigned installer for tests cannot be taken for a release', async () => {
  // Leaves records of a real release in the output folder. The listing at the end shows that
  // packing the test build has removed them.
  for (const name of ['latest.yml', 'old.exe.blockmap', '.manual-signing-state.json']) {
    mkdirSync(pathsIn(root).output, { recursive: true })
    writeFileSync(path.join(pathsIn(root).output, name), '')
  }
  const packed = await packUnsignedTest(product, workshop)
  const { output } = pathsIn(root)
  const manifest = JSON.parse(readFileSync(path.join(output, 'UNSIGNED-TEST-BUILD.json'), 'utf8'))
  expect(manifest).toMatchObject({ unsigned: true, edition: 'cn', sha256: await digestOf(packed) })
  expect(path.basename(packed)).toBe('Tavrin启动器 Setup 1.2.3-UNSIGNED-TEST.exe')
  const { readdirSync } = await import('node:fs')
  expect(readdirSync(output).sort()).toEqual(
    [path.basename(packed), 'UNSIGNED-TEST-BUILD.json', 'installer.nsh', 'nsis', 'win-unpacked'].sort(),
  )
})

// The vendor must be the whole CN or O value, in upper or lower case. A longer name such as
// "LEOSAC Ltd" or a match in OU doesn't count.
test.each([
  ['CN=LEOSAC, O=LEOSAC, C=FR', true],
  ['CN=Somebody,O=leosac', true],
  ['CN=LEOSAC Ltd, C=FR', false],
  ['OU=LEOSAC', false],
])('a driver signed by %s is trusted or refused', (subject, expected) => {
  expect(isTrustedVendor(subject)).toBe(expected)
})
