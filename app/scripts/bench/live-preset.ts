/*
 * Installs a preset package in a launcher that talks to simulated services and a simulated VTube
 * Studio, then starts that preset ten times. The page script wraps the requests that reach VTube
 * Studio, so one run yields both the total time and the part spent waiting for answers. The total
 * is the measured value and the waiting time its floor, so both come from the same run.
 */
import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { startLauncher, startSimulatedVts } from '../../../e2e/launcher.ts'
import { startServices } from '../../../simulators/services/index.ts'
import { type Comparison, measureInTurns } from './comparison.ts'

/**
 * Measures the time from the click on an installed preset until its workflow starts, compared with the time that VTube
 * Studio needs for its answers.
 */
export async function measureLivePreset(): Promise<readonly Comparison[]> {
  const services = await startServices()
  await services.releases.ready()
  const vts = await startSimulatedVts()
  const launcher = await startLauncher({ vtsRoot: vts.folder })
  const packagePath = path.join(vts.folder, 'stage_shows.zip')
  writeFileSync(packagePath, services.releases.files.get('stage_shows.zip') ?? '')
  // The page script is the text of a function, called here with the path as a JSON string so that
  // backslashes and quotes survive. It ends with one unmeasured run, so the turns below don't
  // include the preset's very first start.
  await launcher.evaluate(`(${prepare})(${JSON.stringify(packagePath)})`)
  let answers = 0
  const begin = await measureInTurns(
    10,
    async () => {
      const times = (await launcher.evaluate('timeOfBeginning()')) as { readonly all: number; readonly answers: number }
      // Kept for the floor callback, which starts nothing itself and so must run after this one.
      // Overlapping requests count once: if one lasts from 0 to 30 ms and another from 10 to 50
      // ms, this is 50, not 70.
      answers = times.answers
      return times.all
    },
    async () => answers,
  )
  await launcher.close()
  await Promise.all([services.stop(), vts.stop()])
  return [{ what: 'installed live preset until its show begins', unit: 'ms', ...begin, aim: { more: 200 } }]
}

/** Script for the page. */
const prepare = `async packagePath => {
  await apiService.officialPackageImport({ packagePath })
  await livePresetsPage.catalogue.load({ skipRemoteSync: true })
  localStorage.setItem('tvr_vts_restart_notice_dismissed_v1', '1')
  CPPlaybackCleanup.save({ enabled: false })
  const preset = livePresetsPage.livePresets.find(({ livePresetId }) => livePresetId === 'beach_afternoon')

  // These requests only use files; all others reach VTube Studio
  const onFiles = ['cpImportAssets', 'cpInstallBundleAssets', 'cpCoSaveCustom', 'cpCoListPresets', 'cpPlayableFile']
  let [waiting, since, answers] = [0, 0, 0]
  for (const name of Object.keys(Object.getPrototypeOf(apiService))) {
    if (!name.startsWith('cp') || onFiles.includes(name)) continue
    const request = apiService[name]
    apiService[name] = async function (...given) {
      if (waiting++ === 0) since = performance.now()
      try {
        return await request.apply(this, given)
      } finally {
        if (--waiting === 0) answers += performance.now() - since
      }
    }
  }

  globalThis.timeOfBeginning = async () => {
    for (const toast of document.querySelectorAll('.toast')) toast.remove()
    const start = performance.now()
    answers = 0
    void livePresetsPage.enableLivePreset(preset)
    while (!document.querySelector('.toast-success')) await new Promise(resolve => setTimeout(resolve, 1))
    const times = { all: performance.now() - start, answers }
    livePresetsPage.stopLivePresetRuntime()
    await apiService.cpUnloadAllItems()
    return times
  }
  await timeOfBeginning()
}`
