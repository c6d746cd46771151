/*
 * Turns a release command into calls to the release modules and an exit code. A build runs the
 * pre-build check, cleans `dist` and builds the application; then it either signs everything in
 * one go or stops and lists the files that a person must sign. In that case `finish` runs later as
 * a separate command. Failures become a message on stderr and exit code 1.
 */
import { isThereSync } from '../../../platform/file-lookup.ts'
import { errorText } from '../../../shared/results.ts'
import { buildApplication } from './application.ts'
import { cleanDist } from './clean-dist.ts'
import { finalize, finish, prepare, signAll } from './manual-signing.ts'
import { preBuildCheck } from './pre-build-check.ts'
import { isEdition, type Product, products } from './products.ts'
import { fileOf } from './signing-state.ts'
import { packUnsignedTest } from './unsigned-test-build.ts'
import { pathsIn, ReleaseFailure, type Workshop } from './workshop.ts'

/** Runs a release command, such as `build cn`. Returns the exit code. */
export async function runRelease(
  [step = '', edition, ...rest]: readonly string[],
  workshop: Workshop,
): Promise<number> {
  // Only labels the error message below, so `clean-dist` or a mistyped step also counts as manual
  // signing.
  const tool = step === 'force' ? 'unsigned-test-build' : 'manual-signing'
  try {
    // These two steps take no edition. With one, as in `clean-dist cn`, they match no branch below
    // and end in the usage error.
    if (edition === undefined && step === 'pre-build-check') return (await checkAlone(workshop)) ? 0 : 1
    if (edition === undefined && step === 'clean-dist') return await cleanAlone(workshop)
    // From here on, the edition is either absent or a known one. `finish` and `finalize` accept
    // its absence, while `build` and `force` need it to look up the product.
    if (rest.length > 0 || (edition !== undefined && !isEdition(edition))) throw new ReleaseFailure(usage)
    if (step === 'finish') await finish(edition, workshop)
    else if (step === 'finalize') await finalize(edition, workshop)
    else if (edition && step === 'build') await build(products[edition], workshop)
    else if (edition && step === 'force') await buildForTest(products[edition], workshop)
    else throw new ReleaseFailure(usage)
    return 0
  } catch (error) {
    // Failures that a person can fix show only their message. Anything else shows its stack if it
    // has one.
    const isExpected = error instanceof ReleaseFailure
    console.error(
      `\n[${tool}] ${isExpected ? error.message : (error instanceof Error && error.stack) || errorText(error)}`,
    )
    return 1
  }
}

const usage =
  '用法：build <cn|global> | finish [cn|global] | finalize [cn|global] | force <cn|global> | pre-build-check | clean-dist'

async function checkAlone(workshop: Workshop): Promise<boolean> {
  if (!(await preBuildCheck(workshop))) return false
  workshop.print('\n运行以下命令开始打包:')
  for (const [label, command] of Object.entries(buildCommands)) workshop.print(`${label}: npm run ${command}`)
  return true
}

const buildCommands = {
  国内版: 'build:cn',
  海外版: 'build:global',
  国内未签名测试包: 'build:cn-force',
  海外未签名测试包: 'build:global-force',
}

async function cleanAlone({ root, print }: Workshop): Promise<number> {
  try {
    await cleanDist(root, { log: print })
    return 0
  } catch (error) {
    // Caught here rather than in `runRelease`, so that the message appears without a tool label or
    // stack.
    console.error(errorText(error))
    return 1
  }
}

/** Builds a signed installer if a certificate is available, otherwise the files that a person has to sign. */
async function build(product: Product, workshop: Workshop): Promise<void> {
  await buildProgram(product, workshop)
  // With a certificate, `signAll` takes over and nothing is printed for a person to do. Otherwise
  // this command ends after `prepare`, and the files must be signed in place, since the next
  // command looks for them at the same paths.
  if (workshop.signing) return signAll(product, workshop, workshop.signing)
  const { targets } = await prepare(product, workshop)
  const { print, root } = workshop
  print(`\n=== 第一步完成：请把下面 ${targets.length} 个文件拖入第三方签名工具，原地签名 ===`)
  for (const { label, file } of targets) print(`${label}: ${fileOf(root, file)}`)
  if (isThereSync(pathsIn(root).packedDriverSetup)) {
    print('\n不要签 resources\\DokanSetup.exe；它必须保留 Dokany 供应商的原始签名。')
  }
  print(`\n签完后不要再运行其他 build 命令，直接执行：npm run build:${product.edition}-finish`)
}

async function buildForTest(product: Product, workshop: Workshop): Promise<void> {
  await buildProgram(product, workshop)
  await packUnsignedTest(product, workshop)
}

async function buildProgram(product: Product, workshop: Workshop): Promise<void> {
  // Checks before cleaning, so a failed check leaves the results of the previous build in `dist`.
  if (!(await preBuildCheck(workshop))) throw new ReleaseFailure('打包前检查未通过。')
  await cleanDist(workshop.root, { log: workshop.print })
  await buildApplication(product, workshop)
}
