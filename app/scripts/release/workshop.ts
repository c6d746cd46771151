import { readFileSync } from 'node:fs'
import path from 'node:path'
import { driveProgramPath } from '../../../backend/runtime/program.ts'
import { isRecord, textOf } from '../../../shared/records.ts'
import type { Product } from './products.ts'

/** Settings for building a release. */
export interface Workshop {
  /** The project's folder: `package.json`, `dist` for the results, and the vendor's driver setup where one is needed. */
  readonly root: string
  /** `none` builds installers for tests in seconds; they are eight times as large. */
  readonly compression: 'smallest' | 'none'
  /** Null when a person signs the files with a separate tool. */
  readonly signing: Signing | null
  /** PEM file with the accepted certificate authorities. */
  readonly authorities: string
  /** SHA-256 of the reviewed driver setup, in lower-case hexadecimal. Only used if there is a driver setup. */
  readonly driverSetupDigest: string
  readonly signatureWaitMinutes: number
  /** Changes the bytes of Node for Windows before programs are made from it. */
  prepareNode(node: Buffer): void
  print(line: string): void
}

export interface Signing {
  /** PEM file with the certificate and its authorities. */
  readonly certificate: string
  readonly key: string
  /** URL of a timestamp service. If it is empty, signatures expire with the certificate. */
  readonly timestamp: string
}

/** An error that the person who makes the release can fix. All other errors come from the tools. */
export class ReleaseFailure extends Error {}

export function workshopFrom(environment: NodeJS.ProcessEnv): Workshop {
  const { LAUNCHER_SIGNING_CERTIFICATE: certificate, LAUNCHER_SIGNING_KEY: key } = environment
  const minutes = Number(environment.MANUAL_SIGNING_WAIT_MINUTES)
  return {
    root: sourceRoot,
    compression: 'smallest',
    signing: certificate && key ? { certificate, key, timestamp: environment.LAUNCHER_SIGNING_TIMESTAMP ?? '' } : null,
    authorities: environment.LAUNCHER_SIGNING_AUTHORITIES || '/etc/ssl/certs/ca-certificates.crt',
    driverSetupDigest: (environment.LAUNCHER_DRIVER_SETUP_SHA256 ?? '').trim().toLowerCase(),
    signatureWaitMinutes: Number.isFinite(minutes) && minutes > 0 ? minutes : 60,
    prepareNode: () => {},
    print: line => console.log(line),
  }
}

export const sourceRoot = path.join(import.meta.dirname, '..', '..', '..')

export function pathsIn(root: string) {
  const output = path.join(root, 'dist')
  const application = path.join(output, 'win-unpacked')
  return {
    output,
    application,
    /** NSIS with the signed plug-ins of this release. */
    packer: path.join(output, 'nsis'),
    plugins: path.join(output, 'nsis', 'Plugins', 'amd64-unicode'),
    uninstaller: path.join(output, 'nsis', 'uninstaller.exe'),
    backend: path.join(application, 'resources', 'backend', 'backend.exe'),
    driveProgram: path.join(application, 'resources', driveProgramPath),
    packedDriverSetup: path.join(application, 'resources', 'DokanSetup.exe'),
    /** Lists the files of this release. `earlierFileList` has those of versions that installed no list. */
    fileList: path.join(application, 'resources', 'installed-files.txt'),
    earlierFileList: path.join(output, 'nsis', 'earlier-files.txt'),
    driverSetup: path.join(root, 'DokanSetup.exe'),
    signingState: path.join(output, '.manual-signing-state.json'),
    releaseRecord: path.join(output, 'manual-signing-release.json'),
  }
}

export function installerOf(root: string, { productName }: Product, version: string): string {
  return path.join(pathsIn(root).output, `${productName} Setup ${version}.exe`)
}

export function versionOf(root: string): string {
  const content: unknown = JSON.parse(readFileSync(path.join(root, 'package.json'), 'utf8'))
  return isRecord(content) ? textOf(content.version).trim() : ''
}
