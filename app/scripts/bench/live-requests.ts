/*
 * Times the same kind of small request on two ways to one simulated VTube Studio: through the
 * launcher's page and through a plugin with its own connection. Batches of both ways alternate,
 * and all their times are pooled before the median and the 0.99 quantile are taken.
 */
import { startLauncher, startSimulatedVts } from '../../../e2e/launcher.ts'
import { signedInPlugin, type TestPlugin } from '../../../simulators/vts/test-plugin.ts'
import { type Comparison, median, quantile } from './comparison.ts'

const batches = 10
const batch = 100

/** Measures 1,000 requests from the page to VTube Studio, compared with the same requests over a bare WebSocket. */
export async function measureLiveRequests(): Promise<readonly Comparison[]> {
  const vts = await startSimulatedVts()
  const launcher = await startLauncher({ vtsRoot: vts.folder })
  const plugin = await signedInPlugin(vts.port)
  const throughLauncher = () => launcher.evaluate(timesInPage) as Promise<number[]>
  // The first batch of each way is thrown away, so that connecting and compiling don't count.
  await throughLauncher()
  await timesOf(plugin)
  const measured: number[] = []
  const floor: number[] = []
  // Alternating lets a slow phase of the computer hit both ways instead of only one.
  for (let count = 0; count < batches; count += 1) {
    measured.push(...(await throughLauncher()))
    floor.push(...(await timesOf(plugin)))
  }
  await plugin.close()
  await launcher.close()
  await vts.stop()
  const row = { unit: 'ms', aim: { more: 3 } } as const
  return [
    { ...row, what: 'live-control request, median', measured: median(measured), floor: median(floor) },
    {
      ...row,
      what: 'live-control request, slowest of a hundred',
      measured: quantile(measured, 0.99),
      floor: quantile(floor, 0.99),
    },
  ]
}

/**
 * The clock runs inside the page, so the way of `evaluate` into the page and back isn't counted. A
 * failed request throws, because a quick failure would otherwise pass as a quick answer.
 */
const timesInPage = `(async () => {
  const times = []
  for (let count = 0; count < ${batch}; count += 1) {
    const began = performance.now()
    const { success, error } = await launcher.cpGetModelPosition()
    if (!success) throw new Error(error)
    times.push(performance.now() - began)
  }
  return times
})()`

async function timesOf(plugin: TestPlugin): Promise<number[]> {
  const times: number[] = []
  for (let count = 0; count < batch; count += 1) {
    const began = performance.now()
    await plugin.ask('CurrentModelRequest')
    times.push(performance.now() - began)
  }
  return times
}
