import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { build, transform } from 'esbuild'
import type { Edition } from '../build-page.ts'
import { sourceRoot } from './workshop.ts'

/**
 * Bundles a program into one script. Node compiles the script at each start, and most commands need a small part of it,
 * so each part is stored as a text and compiled when it is first needed.
 */
export async function bundleProgram(entry: string, script: string, edition: Edition): Promise<void> {
  const { outputFiles, metafile } = await build({
    absWorkingDir: sourceRoot,
    entryPoints: { main: entry },
    outdir: path.dirname(script),
    write: false,
    bundle: true,
    platform: 'node',
    target,
    // Code splitting works with this format only
    format: 'esm',
    splitting: true,
    define: {
      'import.meta.dirname': '__dirname',
      'import.meta.filename': '__filename',
      'import.meta.url': '""',
      'process.env.LAUNCHER_EDITION': JSON.stringify(edition),
      ...settingsOfBuild(),
    },
    metafile: true,
    logLevel: 'warning',
  })
  const stray = Object.keys(metafile.inputs).find(isForDevelopers)
  if (stray) throw new Error(`${entry} must not bring ${stray} to users`)
  const parts = outputFiles.map(async ({ path: file, text }) => [`./${path.basename(file)}`, await callable(text)])
  const texts = JSON.stringify(Object.fromEntries(await Promise.all(parts)))
  await writeFile(script, `(${runParts})(${texts}, require, __dirname, __filename)\n`)
}

const target = 'node24'

/** Turns a part into the body of a function. ASCII without blanks is read fastest. */
async function callable(part: string): Promise<string> {
  const { code } = await transform(part, {
    format: 'cjs',
    target,
    // Modules are always strict
    banner: '"use strict";',
    // Turns `import()` into `require()`, which `runParts` provides
    supported: { 'dynamic-import': false },
    charset: 'ascii',
    minifyWhitespace: true,
    lineLimit: 200,
  })
  return code
}

/**
 * Loads the parts in the bundled program. This function is copied there as text, so it may use nothing from this file
 * but types.
 */
function runParts(
  parts: Readonly<Record<string, string>>,
  requireBuiltIn: NodeJS.Require,
  ...place: readonly [folder: string, file: string]
): void {
  const { compileFunction }: typeof import('node:vm') = requireBuiltIn('node:vm')
  const loaded = new Map<string, unknown>()
  const load = (name: string): unknown => {
    const text = parts[name]
    if (text === undefined) return requireBuiltIn(name)
    if (!loaded.has(name)) {
      const part = { exports: {} }
      const names = ['require', 'module', '__dirname', '__filename']
      compileFunction(text, names, { filename: name })(load, part, ...place)
      loaded.set(name, part.exports)
    }
    return loaded.get(name)
  }
  load('./main.js')
}

/** Environment variables that are built into a release. */
const buildSettings = [
  'LAUNCHER_ADDRESSES',
  'QUOREL_ACCOUNT_SERVICE',
  'QUOREL_SHOP_SERVICE',
  'QUOREL_LETTER_SERVICE',
  'QUOREL_FREE_MODEL_SERVICE',
  'QUOREL_MODEL_SERVICE',
  'QUOREL_UPDATE_SIGNER',
  'QUOREL_V1_SIGNER',
  'QUOREL_V1_UNSIGNED',
]

function settingsOfBuild(): Record<string, string> {
  const given = buildSettings.filter(name => process.env[name])
  return Object.fromEntries(given.map(name => [`process.env.${name}`, JSON.stringify(process.env[name])]))
}

function isForDevelopers(file: string): boolean {
  return /^(simulators|e2e)\//.test(file) || /\.test\.ts$|(^|\/)fixtures\//.test(file)
}
