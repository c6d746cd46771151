import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { iconFile } from './application.ts'
import { runTool } from './files.ts'
import { createInstallerNsh, scriptFolder } from './installer-template.ts'
import type { Product } from './products.ts'
import { signFile } from './signatures.ts'
import { installerOf, placesIn, versionOf, type Workshop } from './workshop.ts'

/** Packs the application folder as it stands into an installer. Gives its file. */
export async function buildInstaller(
  product: Product,
  workshop: Workshop,
  definitions: Readonly<Record<string, string>> = {},
): Promise<string> {
  const { output, application } = placesIn(workshop.root)
  const version = versionOf(workshop.root)
  const installer = installerOf(workshop.root, product, version)
  const include = path.join(output, 'installer.nsh')
  await writeFile(include, createInstallerNsh(product.edition))
  const folder = await mkdtemp(path.join(os.tmpdir(), 'launcher-installer-'))
  const uninstaller = path.join(folder, 'uninstaller.exe')
  const values = {
    ...definitions,
    EDITION: product.edition,
    PRODUCT_NAME: product.productName,
    APP_ID: product.appId,
    LAUNCHER_KEY: product.launcherKey,
    VERSION: version,
    COMPRESSION: workshop.compression,
    ICON: iconFile,
    APPLICATION: application,
    INSTALLER_INCLUDE: include,
    UNINSTALLER_OUT_FILE: uninstaller,
  }
  try {
    await compile({ ...values, BUILD_UNINSTALLER: '1', OUT_FILE: path.join(folder, 'first-pass.exe') })
    if (workshop.signing) await signFile(uninstaller, product.productName, workshop.signing)
    await compile({ ...values, OUT_FILE: installer })
  } finally {
    await rm(folder, { recursive: true })
  }
  return installer
}

async function compile(values: Readonly<Record<string, string>>): Promise<void> {
  const definitions = Object.entries(values).map(([name, value]) => `-D${name}=${value}`)
  // without this the compiler cannot take Chinese names
  const env = { ...process.env, LC_ALL: 'C.UTF-8' }
  const items = ['-V2', '-INPUTCHARSET', 'UTF8', ...definitions, 'package.nsi']
  await runTool('makensis', items, { cwd: scriptFolder, env })
}
