/*
 * Exports ten large videos from one simulated VTube Studio folder and imports them into another,
 * each step beside the plain zip or unzip program. The steps share one file: each export writes
 * bundle.zip, and the imports and unzip read it. Every backend process also reports its memory to
 * a file, from which the last row is made.
 */
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { appendFile, mkdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { type SimulatedVts, startSimulatedVts } from '../../../simulators/vts/index.ts'
import { type Comparison, measureInTurns } from './comparison.ts'
import { backend, timeOfNode } from './node-process.ts'

const reporter = path.join(import.meta.dirname, 'report-memory.ts')
const manifest = { schema: 'cp_bundle', type: 'cp_tab_share', tabId: 'items' }

/** Measures the export and import of a bundle with 1 GB of videos. */
export async function measureBundles(): Promise<readonly Comparison[]> {
  const [exporter, importer] = [
    await startSimulatedVts({ running: false }),
    await startSimulatedVts({ running: false }),
  ]
  const inExporter = (name: string) => path.join(exporter.folder, name)
  // Only VTube Studio's own items can be exported
  const videos = Array.from({ length: 10 }, (_, video) => path.join(exporter.folders.items, `film ${video}.webm`))
  // 10 videos of 100 parts of 1 MiB each. Random bytes hardly compress, so the bundle stays about
  // as large as the videos.
  for (const video of videos) for (let part = 0; part < 100; part += 1) await appendFile(video, randomBytes(1024 ** 2))

  // Loads the reporter into the backend's own process, and gives the exporter and the importer
  // separate AppData folders.
  const run = (command: string, vts: SimulatedVts, record: object, memory = 'memory') => {
    const items = ['--import', reporter, backend, command, '--vts', vts.folder, '--opts_json', JSON.stringify(record)]
    return timeOfNode(items, { APPDATA: path.join(vts.folder, 'AppData'), BENCH_MEMORY: inExporter(memory) })
  }
  const exportBundle = (sources: readonly string[], memory?: string) => {
    const assets = sources.map(sourcePath => ({ domain: 'items', id: sourcePath, sourcePath }))
    const share = { manifest, include_assets: true, assets, output_path: inExporter('bundle.zip') }
    return run('cp-export-share', exporter, share, memory)
  }
  // Empties the folder first, so that each import has to write all the videos again. This isn't
  // part of the time, which covers only the process.
  const importBundle = async () => {
    await rm(importer.folders.items, { recursive: true })
    await mkdir(importer.folders.items)
    return run('cp-import-share', importer, { bundle_path: inExporter('bundle.zip') })
  }
  // Has to come before the real exports: it writes the same bundle.zip, and would leave an empty
  // one for the import.
  await exportBundle([], 'memory-of-nothing')
  const out = await measureInTurns(
    1,
    () => exportBundle(videos),
    () => timeOf('zip', '-q', inExporter('archive.zip'), ...videos),
  )
  const back = await measureInTurns(1, importBundle, () =>
    timeOf('unzip', '-q', '-o', inExporter('bundle.zip'), '-d', inExporter('unpacked')),
  )
  // An import that skipped videos would look fast, so the count is checked before its time is
  // reported.
  const imported = readdirSync(importer.folders.items)
  if (imported.length !== videos.length) throw new Error(`The bundle brought ${imported.length} videos`)
  // The file has one number per line, and the highest counts. Exports and imports both write to
  // `memory`, so the row covers whichever needs more.
  const memory = (file: string) => Math.max(...readFileSync(inExporter(file), 'utf8').trim().split('\n').map(Number))
  const [measured, floor] = [memory('memory'), memory('memory-of-nothing')]
  await Promise.all([exporter.stop(), importer.stop()])
  return [
    { what: 'bundle of 1 GB out, beside zip', unit: 'ms', ...out, aim: { times: 1.5 } },
    { what: 'the same in, beside unzip', unit: 'ms', ...back, aim: { times: 1.5 } },
    { what: 'its memory, beside that of an empty one', unit: 'MiB', measured, floor, aim: { more: 100 } },
  ]
}

async function timeOf(program: string, ...items: readonly string[]): Promise<number> {
  // execFileSync waits for the program and throws if it fails, so a failed zip can't pass for a
  // quick one.
  const began = performance.now()
  execFileSync(program, items)
  return performance.now() - began
}
