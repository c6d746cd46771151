import { isThereSync } from '../../../platform/file-lookup.ts'
import { digestOf, requireFile } from './files.ts'
import { requireSignature, type Signature } from './signatures.ts'
import { pathsIn, ReleaseFailure, type Workshop } from './workshop.ts'

/**
 * The vendor's driver setup, which keeps the vendor's signature. Only a drive program that needs a driver has one; the
 * launcher's own drive works without.
 */
export interface DriverSetup {
  readonly file: string
  readonly sha256: string
  readonly signature: Signature
}

/** Throws unless the driver setup is the reviewed one, with its vendor's signature. */
export async function assertTrustedVendorDokanSource(workshop: Workshop): Promise<DriverSetup> {
  const file = pathsIn(workshop.root).driverSetup
  const label = '项目原始 DokanSetup.exe'
  await requireFile(label, file)
  const sha256 = await digestOf(file)
  if (sha256 !== workshop.driverSetupDigest) {
    throw new ReleaseFailure(
      '项目 DokanSetup.exe 不是经过审核的 Dokany 2.3.1.1000 官方安装包。请勿用其他版本或重新打包的文件替换它。',
    )
  }
  const signature = await requireSignature(label, file, workshop)
  if (!isTrustedVendor(signature.subject)) {
    const signer = signature.subject || 'Unknown'
    throw new ReleaseFailure(`项目 DokanSetup.exe 的签名发布者不是受信任的 LEOSAC：${signer}`)
  }
  return { file, sha256, signature }
}

/** Throws when the packed driver setup differs from the vendor's, as after signing it again. */
export async function assertVendorDokanSetupUnchanged(workshop: Workshop): Promise<void> {
  const { driverSetup, packedDriverSetup: file } = pathsIn(workshop.root)
  if (![driverSetup, file].some(isThereSync)) return
  const source = await assertTrustedVendorDokanSource(workshop)
  const label = '打包目录 DokanSetup.exe'
  await requireFile(label, file)
  await requireSignature(label, file, workshop)
  if ((await digestOf(file)) !== source.sha256) {
    throw new ReleaseFailure(
      '打包目录 DokanSetup.exe 与项目中的供应商原件不一致。不要给 DokanSetup.exe 重新签名；请恢复官方原件后重试。',
    )
  }
}

export function isTrustedVendor(subject: string): boolean {
  return /(^|, *)(CN|O)=LEOSAC(,|$)/i.test(subject)
}
