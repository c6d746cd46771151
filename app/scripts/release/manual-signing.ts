/*
 * Leads a release through its signatures and keeps the progress in a state file, so that a stopped
 * command can be continued. The stage moves from inner-ready to uninstaller-ready to
 * installer-ready, and finally to finalized. Each build step first verifies what was signed so
 * far, then builds the next file, records its unsigned digest and saves the new stage. A person's
 * signature is noticed by polling the file; with a certificate at hand the same steps run without
 * waiting.
 */
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { delay } from '../../../shared/async/time-limit.ts'
import type { Edition } from '../build-page.ts'
import { assertVendorDokanSetupUnchanged } from './driver-setup.ts'
import { digestOf, programsIn, requireFile } from './files.ts'
import { buildInstaller, buildUninstaller } from './installer.ts'
import { type Product, products } from './products.ts'
import { confirmFinalized, finalizeRelease } from './release-record.ts'
import { requireSignature, signatureInfo, signatureIsValid, signFile } from './signatures.ts'
import {
  fileOf,
  readSigningState,
  recordedPath,
  type SigningState,
  type SigningTarget,
  writeSigningState,
} from './signing-state.ts'
import { pathsIn, ReleaseFailure, type Signing, versionOf, type Workshop } from './workshop.ts'

/** Step 1: records all programs before they are signed. */
export async function prepare(product: Product, workshop: Workshop): Promise<SigningState> {
  const { root } = workshop
  // Comes before anything is recorded, so an unexpected driver setup leaves the earlier state
  // untouched.
  await assertVendorDokanSetupUnchanged(workshop)
  const targets: SigningTarget[] = []
  // The digests describe the files as they are now. A program signed before this point is later
  // refused as unchanged.
  for (const program of await innerTargets(product, root)) targets.push(await describeUnsigned(program, workshop))
  const state: SigningState = {
    schemaVersion: 2,
    stage: 'inner-ready',
    edition: product.edition,
    version: versionOf(root),
    productName: product.productName,
    preparedAt: new Date().toISOString(),
    unpackedRoot: recordedPath(root, pathsIn(root).application),
    targets,
  }
  await writeSigningState(root, state)
  return state
}

/**
 * Step 2: builds the installer from the signed programs, and waits until a person has signed first the uninstaller,
 * then the installer. Can be repeated.
 */
export async function finish(edition: Edition | undefined, workshop: Workshop): Promise<void> {
  // The stage decides where to resume. From inner-ready the whole path runs, from
  // uninstaller-ready it starts with the wait for the uninstaller, and from installer-ready the
  // existing installer is kept.
  let state = await readSigningState(workshop.root)
  assertExpectedEdition(state, edition)
  assertSameBuild(state, workshop.root)
  if (state.stage === 'finalized') return confirmFinalized(state, workshop)
  if (!['inner-ready', 'uninstaller-ready', 'installer-ready'].includes(state.stage)) {
    throw new ReleaseFailure(`无法识别当前阶段 ${state.stage}。请重新运行 npm run build:${state.edition}。`)
  }
  await assertVendorDokanSetupUnchanged(workshop)
  // When resuming, targets without a signed digest are left out. At uninstaller-ready that is the
  // uninstaller, whose signature is still awaited below; checking it here would stop the command
  // before the person could sign.
  if (state.stage === 'inner-ready') state = await createUninstaller(state, workshop)
  else await verifySignedTargets({ ...state, targets: state.targets.filter(target => target.signedSha256) }, workshop)
  if (state.stage === 'uninstaller-ready') {
    await waitForSignature('第二步：请把下面的卸载程序', uninstallerIn(state), state.edition, workshop)
    state = await createInstaller(state, workshop)
  } else {
    const file = fileOf(workshop.root, installerIn(state).file)
    await requireFile('安装包', file)
    // A block map from an earlier attempt may describe other bytes than the installer about to be
    // signed.
    await rm(`${file}.blockmap`, { force: true })
  }
  await waitForSignature('第三步：请把下面的最终安装包', installerIn(state), state.edition, workshop)
  // Reads the state and the version again, since either may have changed during the long wait. The
  // edition was checked above, so none is passed.
  await finalize(undefined, workshop)
}

/** Only the last step: checks an installer that was signed after `finish` had stopped waiting. */
export async function finalize(edition: Edition | undefined, workshop: Workshop): Promise<void> {
  const state = await readSigningState(workshop.root)
  assertExpectedEdition(state, edition)
  assertSameBuild(state, workshop.root)
  if (state.stage === 'finalized') return confirmFinalized(state, workshop)
  if (state.stage !== 'installer-ready') {
    throw new ReleaseFailure(`当前阶段为 ${state.stage}，请先执行 npm run build:${state.edition}-finish。`)
  }
  await finalizeReady(state, workshop)
}

/** Does all steps at once when a certificate is available. */
export async function signAll(product: Product, workshop: Workshop, signing: Signing): Promise<void> {
  if (!signing.timestamp) workshop.print('⚠️ 未设置时间戳服务：签名将随证书一起过期')
  // Takes the path as recorded in the state and resolves it against the root, so targets and the
  // installer can be passed alike.
  const sign = ({ file }: Pick<SigningTarget, 'file'>) =>
    signFile(fileOf(workshop.root, file), product.productName, signing)
  // Each step returns the state that the next one needs. Signing must happen between them, because
  // createUninstaller, createInstaller and finalizeReady each throw on a missing signature.
  const prepared = await prepare(product, workshop)
  for (const target of prepared.targets) await sign(target)
  const unpacked = await createUninstaller(prepared, workshop)
  await sign(uninstallerIn(unpacked))
  const packed = await createInstaller(unpacked, workshop)
  await sign(installerIn(packed))
  await finalizeReady(packed, workshop)
}

type Program = Pick<SigningTarget, 'role' | 'label' | 'file'>

/**
 * Returns all programs that have to be signed, including the installer's plug-ins, since new computers refuse unsigned
 * ones. The driver setup has its vendor's signature.
 */
export async function innerTargets({ productName }: Product, root: string): Promise<readonly Program[]> {
  const { application, backend, driveProgram, plugins, packedDriverSetup } = pathsIn(root)
  const programs = [
    { role: 'launcher', label: '启动器主程序', file: path.join(application, `${productName}.exe`) },
    { role: 'backend', label: '后端程序', file: backend },
    { role: 'vfs', label: '虚拟盘程序', file: driveProgram },
  ]
  // Paths are compared as plain strings, which keeps the three main programs from being listed
  // twice and the driver setup from being listed at all.
  const known = [packedDriverSetup, ...programs.map(({ file }) => file)]
  const found = [...(await programsIn(application)), ...(await programsIn(plugins))]
  const others = found.filter(file => !known.includes(file))
  // The main programs come first and keep their own labels; whatever else was found is named after
  // its file, such as "组件 native.node".
  return [...programs, ...others.map(file => ({ role: 'library', label: `组件 ${path.basename(file)}`, file }))]
}

/**
 * Records the digest and signature from before the signing. The digest is the baseline that later
 * shows whether the file was really changed.
 */
async function describeUnsigned({ file, ...program }: Program, workshop: Workshop): Promise<SigningTarget> {
  await requireFile(program.label, file)
  const [beforeSha256, beforeSignature] = await Promise.all([digestOf(file), signatureInfo(file, workshop.authorities)])
  return { ...program, file: recordedPath(workshop.root, file), beforeSha256, beforeSignature }
}

async function createUninstaller(state: SigningState, workshop: Workshop): Promise<SigningState> {
  // The returned targets carry the digests of the signed files. Saving them with the next stage is
  // what fixes the programs from here on.
  const targets = await verifySignedTargets(state, workshop)
  workshop.print(`\n[manual-signing] 内部 ${targets.length} 个文件签名已确认，正在生成卸载程序……`)
  const file = await buildUninstaller(products[state.edition], workshop)
  const uninstaller = await describeUnsigned({ role: 'uninstaller', label: '卸载程序', file }, workshop)
  // The uninstaller is added without a signed digest, which marks it as still to be signed.
  const ready: SigningState = { ...state, stage: 'uninstaller-ready', targets: [...targets, uninstaller] }
  await writeSigningState(workshop.root, ready)
  return ready
}

async function createInstaller(state: SigningState, workshop: Workshop): Promise<SigningState> {
  const { root, authorities, print } = workshop
  // By now the targets include the uninstaller, so it too must be signed before it goes into the
  // installer, and gets its signed digest here.
  const targets = await verifySignedTargets(state, workshop)
  print('\n[manual-signing] 正在从 win-unpacked 生成安装包……')
  const installer = await buildInstaller(products[state.edition], workshop)
  // The targets were verified before the build, which may take a while. Comparing them again
  // ensures that the recorded digests belong to the files as they still are after packing.
  for (const { label, file, signedSha256 } of targets) {
    if ((await digestOf(fileOf(root, file))) !== signedSha256) {
      throw new ReleaseFailure(`${label} 在生成安装包时被改写，已停止流程。`)
    }
  }
  await requireFile('安装包', installer)
  const [beforeSha256, beforeSignature] = await Promise.all([
    digestOf(installer),
    signatureInfo(installer, authorities),
  ])
  // Saved only after the build and the comparison succeeded. A failure before this leaves the
  // stage at uninstaller-ready, and finish can build the installer again.
  const ready: SigningState = {
    ...state,
    stage: 'installer-ready',
    innerSignedAt: new Date().toISOString(),
    targets,
    installer: { file: recordedPath(root, installer), beforeSha256, beforeSignature },
  }
  await writeSigningState(root, ready)
  // An unsigned installer must not be published with the records of an earlier one
  await rm(`${installer}.blockmap`, { force: true })
  await rm(pathsIn(root).releaseRecord, { force: true })
  return ready
}

/** Waits until a file is signed. Ignores read errors, since the signing tool may be writing the file. */
async function waitForSignature(
  step: string,
  target: Pick<SigningTarget, 'file' | 'beforeSha256'>,
  edition: Edition,
  { root, authorities, signatureWaitMinutes, print }: Workshop,
): Promise<void> {
  const file = fileOf(root, target.file)
  print(`\n=== ${step}拖入第三方签名工具，原地签名 ===`)
  print(file)
  print('\n本命令会保持运行并自动检测签名。看到“可以发布”后再关闭窗口。')
  // Minutes become milliseconds: 0.5 gives 30,000. The limit is tested between checks, so a check
  // or pause under way is completed first.
  const deadline = Date.now() + signatureWaitMinutes * 60_000
  let reminder = Date.now() + 30_000
  while (Date.now() < deadline) {
    // A digest that can't be read counts as the old one, so a locked file just means another
    // round. The signature is examined only after the content has changed.
    const isChanged = (await digestOf(file).catch(() => target.beforeSha256)) !== target.beforeSha256
    // Both conditions are needed: a changed file may be only partly written, and a valid signature
    // on unchanged content would be one from before.
    if (isChanged && signatureIsValid(await signatureInfo(file, authorities))) return
    if (Date.now() >= reminder) {
      print('[manual-signing] 仍在等待签名完成……')
      // Moves on from the planned time and not from now, which keeps the reminders about 30
      // seconds apart despite the pauses.
      reminder += 30_000
    }
    await delay(2000)
  }
  throw new ReleaseFailure(
    `等待签名超过 ${signatureWaitMinutes} 分钟。文件不会被删除；签完后重新运行 npm run build:${edition}-finish 即可继续。`,
  )
}

async function finalizeReady(state: SigningState, workshop: Workshop): Promise<void> {
  // Checks the inner programs once more, as they could have been altered while the installer
  // waited for its signature.
  const targets = await verifySignedTargets(state, workshop)
  const installer = installerIn(state)
  const file = fileOf(workshop.root, installer.file)
  await requireFile('安装包', file)
  const signature = await requireSignature('最终安装包', file, workshop)
  // A valid signature alone doesn't pass; the bytes must also differ from those recorded right
  // after the build.
  if ((await digestOf(file)) === installer.beforeSha256)
    throw new ReleaseFailure('最终安装包内容没有变化，可能尚未被签名。')
  // Passes the freshly verified targets on, so the release record doesn't rest on older signature
  // details.
  await finalizeRelease({ ...state, targets }, file, signature, workshop)
}

/** Throws unless every program was signed, and has not changed since the installer was built from it. */
async function verifySignedTargets(state: SigningState, workshop: Workshop): Promise<SigningTarget[]> {
  const targets: SigningTarget[] = []
  for (const target of state.targets) {
    const file = fileOf(workshop.root, target.file)
    await requireFile(target.label, file)
    const signedSha256 = await digestOf(file)
    const signature = await requireSignature(target.label, file, workshop)
    // Without a signed digest this is the first check after signing, and the content must differ
    // from the baseline. With one, the content must equal it exactly. For example, a backend
    // recorded as A and signed into B passes the first check; signed again into C, it fails the
    // second.
    if (!target.signedSha256 && signedSha256 === target.beforeSha256) {
      throw new ReleaseFailure(`${target.label} 内容没有变化，可能尚未被签名：${file}`)
    }
    if (target.signedSha256 && signedSha256 !== target.signedSha256) {
      throw new ReleaseFailure(`${target.label} 在安装包生成后又被修改。请重新运行 npm run build:${state.edition}。`)
    }
    // Returns new objects and leaves the given state as it is. The digests last beyond this run
    // only if the caller saves them.
    targets.push({ ...target, signedSha256, signature })
  }
  return targets
}

/**
 * The uninstaller joins the targets in createUninstaller, so looking for it at inner-ready throws.
 */
function uninstallerIn({ targets }: SigningState): SigningTarget {
  const uninstaller = targets.find(({ role }) => role === 'uninstaller')
  if (!uninstaller) throw new Error('The signing state names no uninstaller')
  return uninstaller
}

function installerIn({ installer }: SigningState) {
  if (!installer) throw new Error('The signing state names no installer')
  return installer
}

/**
 * A state made for 1.2.3 is refused once the project says 1.2.4, and likewise when the edition's
 * product name has changed. The programs would otherwise be released under details they weren't
 * built with.
 */
function assertSameBuild({ edition, version, productName }: SigningState, root: string): void {
  if (version === versionOf(root) && productName === products[edition].productName) return
  throw new ReleaseFailure(`版本或国内/海外配置已经变化。请重新运行 npm run build:${edition}。`)
}

function assertExpectedEdition(state: SigningState, edition: Edition | undefined): void {
  // Without an edition, whichever release is pending is accepted.
  if (!edition || edition === state.edition) return
  throw new ReleaseFailure(
    `当前待完成的是 ${state.edition} 版，不能使用 npm run build:${edition}-finish。请改用 npm run build:${state.edition}-finish。`,
  )
}
