import { readFileSync } from 'node:fs'
import path from 'node:path'
import { driveProgramPlace } from '../../../backend/runtime/program.ts'
import { isRecord, textOf } from '../../../shared/records.ts'
import type { Product } from './products.ts'

/** Where a release is made, and with what. */
export interface Workshop {
  /** The project's folder: `package.json`, `dist` for the results, and the vendor's driver setup where one is needed. */
  readonly root: string
  /** `none` makes installers for tests in seconds, eight times as large. */
  readonly compression: 'smallest' | 'none'
  /** Without one, a person signs with a tool of their own. */
  readonly signing: Signing | null
  /** PEM file with the authorities whose signatures count. */
  readonly authorities: string
  /** SHA-256 of the reviewed driver setup, in lower-case hexadecimal. Nobody asks for it where there is no setup. */
  readonly driverSetupDigest: string
  readonly signatureWaitMinutes: number
  /** Last changes to the bytes of Node for Windows before it carries our programs. */
  prepareNode(node: Buffer): void
  print(line: string): void
}

export interface Signing {
  /** PEM file with the certificate and those that vouch for it. */
  readonly certificate: string
  readonly key: string
  /** Address of a timestamp service; without it a signature ends with its certificate. */
  readonly timestamp: string
}

/** An outcome that whoever runs the command can do something about; other errors are faults of the tools. */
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

export function placesIn(root: string) {
  const output = path.join(root, 'dist')
  const application = path.join(output, 'win-unpacked')
  return {
    output,
    application,
    /** NSIS as it packs this release, with the plug-ins that get into the installer. */
    packer: path.join(output, 'nsis'),
    plugins: path.join(output, 'nsis', 'Plugins', 'amd64-unicode'),
    uninstaller: path.join(output, 'nsis', 'uninstaller.exe'),
    backend: path.join(application, 'resources', 'backend', 'backend.exe'),
    driveProgram: path.join(application, 'resources', driveProgramPlace),
    packedDriverSetup: path.join(application, 'resources', 'DokanSetup.exe'),
    driverSetup: path.join(root, 'DokanSetup.exe'),
    signingState: path.join(output, '.manual-signing-state.json'),
    releaseRecord: path.join(output, 'manual-signing-release.json'),
  }
}

export function installerOf(root: string, { productName }: Product, version: string): string {
  return path.join(placesIn(root).output, `${productName} Setup ${version}.exe`)
}

export function versionOf(root: string): string {
  const content: unknown = JSON.parse(readFileSync(path.join(root, 'package.json'), 'utf8'))
  return isRecord(content) ? textOf(content.version).trim() : ''
}
