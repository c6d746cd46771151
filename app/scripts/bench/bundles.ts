import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { appendFile, mkdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { type SimulatedVts, startSimulatedVts } from '../../../simulators/vts/index.ts'
import { type Comparison, takeTurns } from './comparison.ts'
import { backend, timeOfNode } from './node-process.ts'

const reporter = path.join(import.meta.dirname, 'report-memory.ts')
const manifest = { schema: 'cp_bundle', type: 'cp_tab_share', tabId: 'items' }

/** A share bundle with a gigabyte of films, out of one VTube Studio and into another. */
export async function measureBundles(): Promise<readonly Comparison[]> {
  const [giver, taker] = [await startSimulatedVts({ running: false }), await startSimulatedVts({ running: false })]
  const inGiver = (name: string) => path.join(giver.folder, name)
  const films = Array.from({ length: 10 }, (_, film) => inGiver(`films/${film}.webm`))
  await mkdir(inGiver('films'))
  for (const film of films) for (let part = 0; part < 100; part += 1) await appendFile(film, randomBytes(1024 ** 2))

  const run = (command: string, vts: SimulatedVts, record: object, memory = 'memory') => {
    const items = ['--import', reporter, backend, command, '--vts', vts.folder, '--opts_json', JSON.stringify(record)]
    return timeOfNode(items, { APPDATA: path.join(vts.folder, 'AppData'), BENCH_MEMORY: inGiver(memory) })
  }
  const give = (sources: readonly string[], memory?: string) => {
    const assets = sources.map(sourcePath => ({ domain: 'items', id: sourcePath, sourcePath }))
    const share = { manifest, include_assets: true, assets, output_path: inGiver('bundle.zip') }
    return run('cp-export-share', giver, share, memory)
  }
  const take = async () => {
    await rm(taker.folders.items, { recursive: true })
    await mkdir(taker.folders.items)
    return run('cp-import-share', taker, { bundle_path: inGiver('bundle.zip') })
  }
  await give([], 'memory-of-nothing')
  const out = await takeTurns(
    1,
    () => give(films),
    () => timeOf('zip', '-q', '-r', inGiver('archive.zip'), inGiver('films')),
  )
  const back = await takeTurns(1, take, () =>
    timeOf('unzip', '-q', '-o', inGiver('bundle.zip'), '-d', inGiver('unpacked')),
  )
  const memory = (file: string) => Math.max(...readFileSync(inGiver(file), 'utf8').trim().split('\n').map(Number))
  const [measured, floor] = [memory('memory'), memory('memory-of-nothing')]
  await Promise.all([giver.stop(), taker.stop()])
  return [
    { what: 'bundle of 1 GB out, beside zip', unit: 'ms', ...out, aim: { times: 1.5 } },
    { what: 'the same in, beside unzip', unit: 'ms', ...back, aim: { times: 1.5 } },
    { what: 'its memory, beside that of an empty one', unit: 'MiB', measured, floor, aim: { more: 100 } },
  ]
}

async function timeOf(program: string, ...items: readonly string[]): Promise<number> {
  const began = performance.now()
  execFileSync(program, items)
  return performance.now() - began
}
