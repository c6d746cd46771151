import { mkdir, readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { type BuildOptions, build, type OutputFile } from 'esbuild'
import { replaceFile } from '../../platform/files.ts'
import { iconSheet } from './icons.ts'
import { products } from './release/products.ts'
import { collectTexts } from './texts.ts'

export type Edition = 'cn' | 'global'

const source = path.join(import.meta.dirname, '..')

/**
 * Builds the page of one edition into a folder. Writes only changed files, so that several launchers can start from one
 * folder at the same time.
 */
export async function buildPage(edition: Edition, folder: string): Promise<void> {
  await mkdir(folder, { recursive: true })
  await Promise.all([bundle(edition, folder), writeTexts(folder), copyFiles(edition, folder)])
}

async function bundle(edition: Edition, folder: string): Promise<void> {
  const outputs = await Promise.all([
    build({
      ...optionsFor(edition, folder),
      entryPoints: {
        'before-paint': path.join(source, 'src/js/before-paint.ts'),
        bridge: path.join(source, 'bridge/page.ts'),
      },
      format: 'iife',
    }),
    // The modules' style sheets are joined in the order of their imports
    build({
      ...optionsFor(edition, folder),
      entryPoints: { main: path.join(source, 'src/js/main.ts') },
      // Allows `await` at the top level, for the user's settings
      format: 'esm',
    }),
  ])
  await writeChanged(await withIcons(outputs.flatMap(({ outputFiles }) => outputFiles)))
}

function optionsFor(edition: Edition, folder: string) {
  return {
    outdir: folder,
    bundle: true,
    // Halves the size. Keeps names, which are needed to read errors
    minifyWhitespace: true,
    minifySyntax: true,
    target: 'chrome120',
    charset: 'utf8',
    sourcemap: 'linked',
    define: { BUILD_EDITION: JSON.stringify(edition), BUILD_ADDRESSES: process.env.LAUNCHER_ADDRESSES || '{}' },
    external: ['data:*'],
    write: false,
    logLevel: 'warning',
  } satisfies BuildOptions
}

interface BuiltFile {
  readonly path: string
  readonly contents: Uint8Array
}

/** Adds the page's icons to its style sheet. */
export async function withIcons(files: readonly OutputFile[]): Promise<readonly BuiltFile[]> {
  const textOf = (extension: string) =>
    files.flatMap(file => (file.path.endsWith(extension) ? [file.text] : [])).join('\n')
  const icons = await iconSheet(textOf('.js'), textOf('.css'))
  return files.map(file =>
    file.path.endsWith('.css') ? { path: file.path, contents: Buffer.from(`${icons}${file.text}`) } : file,
  )
}

/**
 * Writes one file for each language. Mistakes are only printed, so that the page still starts; the tests fail for them.
 */
async function writeTexts(folder: string): Promise<void> {
  const { tables, mistakes } = await collectTexts(path.join(source, 'src'))
  for (const mistake of mistakes) console.warn(`Text: ${mistake}`)
  await writeChanged(
    Object.entries(tables).map(([language, table]) => ({
      path: path.join(folder, 'i18n', `${language}.json`),
      contents: Buffer.from(JSON.stringify(table)),
    })),
  )
}

async function copyFiles(edition: Edition, folder: string): Promise<void> {
  const assets = await readdir(path.join(source, 'src/assets'))
  const names = ['index.html', ...assets.map(name => path.join('assets', name))]
  await Promise.all(
    names.map(async name => {
      const contents = await readFile(path.join(source, 'src', name))
      const isPage = name === 'index.html'
      await writeChanged([{ path: path.join(folder, name), contents: isPage ? withName(contents, edition) : contents }])
    }),
  )
}

/** Writes the product's name into the page, since the window shows its title before the texts are loaded. */
function withName(page: Buffer, edition: Edition): Buffer {
  return Buffer.from(String(page).replace('<title>Launcher', `<title>${products[edition].productName}`))
}

async function writeChanged(files: readonly BuiltFile[]): Promise<void> {
  await Promise.all(
    files.map(async file => {
      const present = await readFile(file.path).catch(() => null)
      if (!present || Buffer.compare(present, file.contents) !== 0) await replaceFile(file.path, file.contents)
    }),
  )
}
