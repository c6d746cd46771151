/*
 * Builds both editions once with the release command and a test certificate, then examines what
 * came out. The first test unpacks each installer and checks signatures and contents. The others
 * run the global edition in Wine: installation, update and removal, then a start with an unusable
 * library. All share the temporary folder, the workshops and one Wine, which `beforeAll` prepares,
 * so no test works without it.
 */
import { execFileSync } from 'node:child_process'
import {
  cpSync,
  existsSync,
  globSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { writeModelFile } from '../../../simulators/models/index.ts'
import { sampleModels } from '../../../simulators/vts/sample-models.ts'
import { readProgramInfo } from '../../lib/update/program-name.ts'
import type { Edition } from '../build-page.ts'
import { installDebianPackages } from '../setup.mjs'
import { programsIn } from './files.ts'
import { makeAuthority } from './fixtures/certificates.ts'
import { fitForWine, Wine } from './fixtures/wine.ts'
import { filesIn, writeAt } from './fixtures/write-at.ts'
import { products } from './products.ts'
import { runRelease } from './release.ts'
import { signatureInfo } from './signatures.ts'
import { installerOf, pathsIn, type Workshop, workshopFrom } from './workshop.ts'

const home = mkdtempSync(path.join(os.tmpdir(), 'release-'))
const version = '9.8.7'
let workshops: Readonly<Record<Edition, Workshop>>
const wine = new Wine({})

/** Builds both editions with the release command, signed with a test certificate. */
beforeAll(async () => {
  installDebianPackages(['wine', 'wine64', 'nsis', 'osslsigncode', 'p7zip-full'])
  // Wine starts while the editions are built, and is awaited only at the end.
  const starting = wine.start()
  const authority = await makeAuthority(home)
  const common: Workshop = {
    ...workshopFrom({}),
    compression: 'none',
    authorities: authority.file,
    signing: await authority.issue('Quorel'),
    prepareNode: fitForWine,
    print: () => {},
  }
  // Each edition has its own root, so the two builds can run at the same time without writing to
  // the same folders.
  workshops = { cn: { ...common, root: makeProject('cn') }, global: { ...common, root: makeProject('global') } }
  const exitCodes = await Promise.all([
    runRelease(['build', 'cn'], workshops.cn),
    runRelease(['build', 'global'], workshops.global),
  ])
  expect(exitCodes).toEqual([0, 0])
  await starting
}, 600_000)

afterAll(async () => {
  await wine.stop()
  rmSync(home, { recursive: true, force: true })
})

test.each(['cn', 'global'] as const)(
  'every program and library of the %s edition is signed, and none holds a simulator',
  async edition => {
    const { root, authorities } = workshops[edition]
    const { productName } = products[edition]
    const { application, backend, driveProgram } = pathsIn(root)
    const launcher = path.join(application, `${productName}.exe`)
    const installer = installerOf(root, products[edition], version)
    const installed = await unpack(installer)
    // The uninstaller carries programs and libraries of its own, so it is unpacked as well.
    const within = installed.find(file => path.basename(file) === `Uninstall ${productName}.exe`)
    const files = [installer, ...installed, ...(await unpack(within ?? ''))]
    const signers = files.map(async file => {
      const { status, subject } = await signatureInfo(file, authorities)
      return `${path.basename(file)}: ${status} ${subject}`
    })
    // These names must be among the files, whatever else is found. Every found file is expected to
    // be valid too, so a single unsigned one breaks the comparison. Sets are compared because a
    // plug-in can occur in both the installer and the uninstaller.
    const names = ['koffi.node', 'System.dll', 'nsDialogs.dll', 'cleanup.exe']
    const expected = [...names, ...files.map(file => path.basename(file))].map(
      name => `${name}: Valid CN=Quorel, O=Quorel`,
    )
    expect(new Set(await Promise.all(signers))).toEqual(new Set(expected))
    // The update checks these names
    expect(await Promise.all([launcher, installer].map(readProgramInfo))).toEqual(
      Array(2).fill({ product: productName, version }),
    )
    expect(readFileSync(path.join(application, 'resources', 'Licenses.txt'), 'utf8')).toMatch(
      /^lit-html [\s\S]*^node-/m,
    )
    const page = readFileSync(path.join(application, 'resources', 'app', 'main.js'), 'utf8')
    expect(page).toContain(`EDITION="${edition}"`)
    for (const file of [launcher, backend, driveProgram]) {
      const program = readFileSync(file)
      // The two texts that must be present support the third check: if the embedded script could
      // not be searched, a missing 'SimulatedVts' would prove nothing.
      const found = ['errorText', '--use-system-ca', 'SimulatedVts'].map(text => program.includes(text))
      expect(found).toEqual([true, true, false])
    }
  },
)

test('the installed program finds all its parts, and an update keeps what is changed in a running model', async () => {
  // Users keep their own files in the program's folder, even in its subfolders
  const ownFiles = ['Licenses.txt', 'models/狐/狐.json', 'resources/textures/own.png']
  const { productName, launcherKey } = products.global
  const installer = installerOf(workshops.global.root, products.global, version)
  const installation = path.join(wine.programs, productName)
  const vtsFolder = path.join(wine.drive, 'VTube Studio')
  const vts = String.raw`C:\VTube Studio`
  await makeVtsFolder(vtsFolder)
  await wine.writeRegistry({ 'SOFTWARE\\Tavrin\\VTubeStudio': { Path: vts, VirtualDrive: 'Q' } })
  // Each file holds its own name as content and is there before the first installation.
  for (const name of ownFiles) writeAt(path.join(installation, name), name)
  expect((await wine.run(installer, '/S')).exitCode).toBe(0)
  // The pattern runs to the end of the output, so no further value may follow the version.
  expect(await wine.readRegistry(launcherKey)).toMatch(/Launcher\]\s+"ExePath"=.*\s+"Version"="9\.8\.7"\s*$/)
  const uninstaller = path.join(installation, `Uninstall ${productName}.exe`)
  expect(await signatureInfo(uninstaller, workshops.global.authorities)).toMatchObject({ status: 'Valid' })

  const program = path.join(installation, 'resources', 'backend', 'backend.exe')
  const backend = (command: string, ...items: readonly string[]) =>
    wine.run(program, command, '--vts', vts, '--mount', 'Q', ...items)
  expect((await backend('prepare-encrypted-runtime', '--use_slow_mode')).output).toContain('"models": ["Mochi"]')
  const settings = path.join(modelsIn(vtsFolder), 'Mochi', 'Mochi.vtube.json')
  // Stands for an edit made while the model is in use. The last check after the update looks for
  // this name.
  const changed = { ...JSON.parse(readFileSync(settings, 'utf8')), Name: 'Renamed on air' }
  writeAt(settings, JSON.stringify(changed))
  // Neither program is awaited yet, because both must be running when the update begins. Awaiting
  // them afterwards shows that the update made them end.
  const watchdog = backend('runtime-watchdog')
  const launcher = wine.run(path.join(installation, `${productName}.exe`))
  // The launcher needs time to start, so the update waits until this version shows up in the
  // registry.
  await vi.waitFor(async () => {
    expect(await wine.readRegistry(String.raw`SOFTWARE\Tavrin\Vessarine`)).toContain('"Version"="9.8.7"')
  }, 60_000)

  // Updates also work when they are given a subfolder of the installation
  const deeper = wine.pathOf(path.join(installation, 'deeper'))
  // NSIS wants `/D=` last and without quotes, even if the path has spaces. Splitting at the spaces
  // passes `/D=C:\My App` as `/D=C:\My` and `App`, so no item needs quotes.
  expect((await wine.run(installer, '/S', ...`/D=${deeper}`.split(' '))).exitCode).toBe(0)
  await Promise.all([watchdog, launcher])
  // The update removes the readable model and leaves only its cache, from which the next command
  // restores it with the new name.
  expect(existsSync(settings)).toBe(false)
  expect(readdirSync(path.join(wine.applicationData, 'TavrinLauncher', 'encrypted_cache'))).toEqual(['Mochi.cache'])
  expect((await backend('prepare-encrypted-runtime', '--use_slow_mode')).exitCode).toBe(0)
  expect(JSON.parse(readFileSync(settings, 'utf8'))).toMatchObject({ Name: 'Renamed on air' })

  expect((await backend('runtime-register-autostart')).output).toContain('"success": true')
  // The autostart entry now points to a path outside this installation, and the uninstaller must
  // remove it all the same.
  const ofMovedProgram = String.raw`"C:\gone\backend.exe" runtime-autostart`
  await wine.writeRegistry({ [runKey]: { QuorelModelRuntime: ofMovedProgram } })
  expect(await wine.uninstall(installation)).toBe(0)
  // Everything that was installed is gone, and the user's files remain. The list must be in the
  // order that `filesIn` returns.
  expect(filesIn(installation)).toEqual(ownFiles)
  expect([readdirSync(wine.startup), await wine.readRegistry(runKey)]).toEqual([
    [],
    expect.not.stringContaining('gone'),
  ])
  expect([existsSync(settings), await wine.readRegistry(launcherKey)]).toEqual([false, null])
})

test('where Windows refuses the library for its calls, the user reads why', async () => {
  const folder = path.join(wine.drive, 'refused')
  // Works on a copy, so that the built application stays whole.
  cpSync(pathsIn(workshops.global.root).application, folder, { recursive: true })
  // An empty file cannot be loaded as a library, which takes the place of a refusal by Windows.
  writeFileSync(globSync(path.join(folder, '**', 'koffi.node'))[0] ?? '', '')
  await wine.run(path.join(folder, `${products.global.productName}.exe`))
  // The name of the user's folder depends on the machine, so the report is searched for.
  const [shown = ''] = globSync(path.join(wine.drive, 'users', '**', 'launcher-error.txt'))
  expect(readFileSync(shown, 'utf8')).toMatch(/^\ufeffStartup Failed[\s\S]*Windows has blocked a part of the launcher/)
})

/**
 * Tests above can use this, since their bodies run only after the whole module has loaded.
 */
const runKey = String.raw`Software\Microsoft\Windows\CurrentVersion\Run`

/**
 * Creates the little that a project's root needs here: an empty main script and a manifest with
 * the version that the tests expect.
 */
function makeProject(edition: Edition): string {
  const root = path.join(home, edition)
  writeAt(path.join(root, 'app', 'main.ts'), '')
  const manifest = { name: 'vessarine', version, build: { directories: { output: 'dist' } } }
  writeAt(path.join(root, 'package.json'), JSON.stringify(manifest))
  return root
}

function modelsIn(vtsFolder: string): string {
  return path.join(vtsFolder, 'VTube Studio_Data', 'StreamingAssets', 'Live2DModels')
}

async function makeVtsFolder(folder: string): Promise<void> {
  mkdirSync(modelsIn(folder), { recursive: true })
  writeAt(path.join(folder, 'VTube Studio.exe'), '')
  // If the samples no longer contain this model, nothing is written, and the test fails later when
  // it looks for 'Mochi' in the output.
  const [model] = sampleModels.filter(({ folderName }) => folderName === 'Mochi')
  if (model) await writeModelFile(folder, model)
}

/** Unpacks an installer or uninstaller with 7-Zip, and returns its programs and libraries. */
function unpack(installer: string): Promise<readonly string[]> {
  // A new folder for each call, since installers of both editions hold files of the same name.
  const folder = mkdtempSync(path.join(home, 'unpacked-'))
  execFileSync('7z', ['x', '-bso0', `-o${folder}`, installer])
  return programsIn(folder)
}
