import { build } from 'esbuild'
import { sourceRoot } from './workshop.ts'

/** Joins a program's entry with all that it imports into one script. */
export async function bundleProgram(entry: string, script: string): Promise<void> {
  const { metafile } = await build({
    absWorkingDir: sourceRoot,
    entryPoints: [entry],
    outfile: script,
    bundle: true,
    platform: 'node',
    target: 'node24',
    format: 'cjs',
    charset: 'utf8',
    define: { 'import.meta.dirname': '__dirname', 'import.meta.filename': '__filename', 'import.meta.url': '""' },
    metafile: true,
    logLevel: 'warning',
  })
  const stray = Object.keys(metafile.inputs).find(isForDevelopers)
  if (stray) throw new Error(`${entry} must not bring ${stray} to users`)
}

function isForDevelopers(file: string): boolean {
  return /^(simulators|e2e)\//.test(file) || /\.test\.ts$|(^|\/)fixtures\//.test(file)
}
