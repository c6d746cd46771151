/*
 * Drives makensis over package.nsi, once for the uninstaller alone and once for the complete
 * installer. Both passes share one compile step, which renews the file lists and the include
 * script in the output folder, turns every setting into a -D definition and starts the compiler.
 * The passes differ in the BUILD_UNINSTALLER definition and in the output file. The uninstaller
 * pass has to run first, and its result must be signed before the installer pass starts.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { statIfThere } from '../../../platform/file-lookup.ts'
import { iconFile } from './application.ts'
import { runTool } from './files.ts'
import { writeFileLists } from './installed-files.ts'
import { createInstallerNsh, scriptFolder } from './installer-template.ts'
import { type Product, products } from './products.ts'
import { installerOf, pathsIn, versionOf, type Workshop } from './workshop.ts'

/**
 * Extra definitions from a caller. Names that this code sets itself win over them, because the
 * caller's values are spread first.
 */
type Definitions = Readonly<Record<string, string>>

/** Builds the uninstaller alone, since it must be signed before the installer is built. Returns its path. */
export async function buildUninstaller(
  product: Product,
  workshop: Workshop,
  definitions: Definitions = {},
): Promise<string> {
  const folder = await mkdtemp(path.join(os.tmpdir(), 'launcher-installer-'))
  try {
    // The program written here is a by-product that goes away with the folder. The wanted result
    // is the uninstaller, at the path that compile passes as UNINSTALLER_OUT_FILE.
    const outFile = path.join(folder, 'first-pass.exe')
    await compile(product, workshop, { ...definitions, BUILD_UNINSTALLER: '1', OUT_FILE: outFile })
    return pathsIn(workshop.root).uninstaller
  } finally {
    await rm(folder, { recursive: true })
  }
}

/** Builds the installer from the application folder and the uninstaller. Returns its path. */
export async function buildInstaller(
  product: Product,
  workshop: Workshop,
  definitions: Definitions = {},
): Promise<string> {
  const installer = installerOf(workshop.root, product, versionOf(workshop.root))
  await compile(product, workshop, { ...definitions, OUT_FILE: installer })
  return installer
}

async function compile(product: Product, { root, compression }: Workshop, definitions: Definitions): Promise<void> {
  const { output, application, uninstaller, packer, packedDriverSetup, fileList, earlierFileList } = pathsIn(root)
  // Both the lists and the include script are written before every compiler run, so the second
  // pass doesn't depend on leftovers of the first.
  await writeFileLists(product, root)
  const include = path.join(output, 'installer.nsh')
  await writeFile(include, createInstallerNsh(product.edition))
  // Later entries override earlier ones. Without a packed driver setup the spread adds nothing, so
  // DRIVER_SETUP stays undefined instead of becoming an empty value.
  const values = {
    ...definitions,
    ...((await statIfThere(packedDriverSetup)) && { DRIVER_SETUP: '1' }),
    EDITION: product.edition,
    PRODUCT_NAME: product.productName,
    APP_ID: product.appId,
    LAUNCHER_KEY: product.launcherKey,
    // The launchers of both editions write their path to this key at each start
    LAST_LAUNCHER_KEY: products.cn.launcherKey,
    VERSION: versionOf(root),
    COMPRESSION: compression,
    ICON: iconFile,
    APPLICATION: application,
    FILE_LIST: fileList,
    EARLIER_FILE_LIST: earlierFileList,
    INSTALLER_INCLUDE: include,
    UNINSTALLER_OUT_FILE: uninstaller,
  }
  // Each entry becomes a single argument, such as -DEDITION=cn.
  const items = Object.entries(values).map(([name, value]) => `-D${name}=${value}`)
  // The compiler needs this locale for Chinese names
  const env = { ...process.env, LC_ALL: 'C.UTF-8', NSISDIR: packer }
  // The script is named by a relative path, so the working directory has to be the script folder.
  await runTool('makensis', ['-V2', '-INPUTCHARSET', 'UTF8', ...items, 'package.nsi'], { cwd: scriptFolder, env })
}
