import { build } from 'esbuild'
import type { Edition } from '../build-page.ts'
import { sourceRoot } from './workshop.ts'

/** Joins a program's entry with all that it imports into one script. */
export async function bundleProgram(entry: string, script: string, edition: Edition): Promise<void> {
  const { metafile } = await build({
    absWorkingDir: sourceRoot,
    entryPoints: [entry],
    outfile: script,
    bundle: true,
    platform: 'node',
    target: 'node24',
    format: 'cjs',
    // Node reads the script anew at each start of a program: it is quicker at a short one in plain letters
    charset: 'ascii',
    minifyWhitespace: true,
    lineLimit: 200,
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
}

/** Settings that users cannot make: where the maker's services are, and who signs the launcher. */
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
