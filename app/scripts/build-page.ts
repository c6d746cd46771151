import { mkdir, readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { build } from 'esbuild'
import { replaceFile } from '../../platform/files.ts'

export type Edition = 'cn' | 'global'

const source = path.join(import.meta.dirname, '..')

/**
 * Builds the page of one edition into a folder. Files that have not changed are left alone, so that several launchers
 * can share one folder and start at the same time.
 */
export async function buildPage(edition: Edition, folder: string): Promise<void> {
  await mkdir(folder, { recursive: true })
  await Promise.all([bundleScripts(edition, folder), bundleStyles(folder), joinTexts(folder), copyFiles(folder)])
}

async function bundleScripts(edition: Edition, folder: string): Promise<void> {
  const result = await build({
    entryPoints: {
      'before-paint': path.join(source, 'src/js/before-paint.ts'),
      bridge: path.join(source, 'bridge/page.ts'),
      main: path.join(source, 'src/js/main.ts'),
    },
    outdir: folder,
    bundle: true,
    format: 'iife',
    target: 'chrome120',
    charset: 'utf8',
    sourcemap: 'linked',
    define: { BUILD_EDITION: JSON.stringify(edition), BUILD_ADDRESSES: process.env.LAUNCHER_ADDRESSES || '{}' },
    write: false,
    logLevel: 'warning',
  })
  await writeChanged(result.outputFiles)
}

async function bundleStyles(folder: string): Promise<void> {
  const result = await build({
    entryPoints: { main: path.join(source, 'src/styles/main.css') },
    outdir: folder,
    bundle: true,
    external: ['./assets/*', 'data:*'],
    write: false,
    logLevel: 'warning',
  })
  await writeChanged(result.outputFiles)
}

/** The source keeps one file per group of texts; the page reads one file per language. */
async function joinTexts(folder: string): Promise<void> {
  const texts = path.join(source, 'src/i18n')
  const entries = await readdir(texts, { withFileTypes: true })
  const languages = entries.filter(entry => entry.isDirectory()).map(entry => entry.name)
  await Promise.all(
    languages.map(async language => {
      const groups = (await readdir(path.join(texts, language))).filter(name => name.endsWith('.json')).sort()
      const content = await Promise.all(
        groups.map(async name => [
          path.basename(name, '.json'),
          JSON.parse(await readFile(path.join(texts, language, name), 'utf8')),
        ]),
      )
      const joined = Buffer.from(JSON.stringify(Object.fromEntries(content)))
      await writeChanged([{ path: path.join(folder, 'i18n', `${language}.json`), contents: joined }])
    }),
  )
}

async function copyFiles(folder: string): Promise<void> {
  const assets = await readdir(path.join(source, 'src/assets'))
  const names = ['index.html', ...assets.map(name => path.join('assets', name))]
  await Promise.all(
    names.map(async name => {
      const contents = await readFile(path.join(source, 'src', name))
      await writeChanged([{ path: path.join(folder, name), contents }])
    }),
  )
}

async function writeChanged(files: readonly { path: string; contents: Uint8Array }[]): Promise<void> {
  await Promise.all(
    files.map(async file => {
      const present = await readFile(file.path).catch(() => null)
      if (!present || Buffer.compare(present, file.contents) !== 0) await replaceFile(file.path, file.contents)
    }),
  )
}
