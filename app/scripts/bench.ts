/*
 * Runs the chosen measurements one after another and prints a table row for each comparison they
 * return. The command line gives keys of the record below, and each key leads to a function that
 * resolves to its finished rows. Since each measurement is awaited before the next begins, they
 * don't compete for the processor.
 */
import { measureBackend } from './bench/backend.ts'
import { measureBundles } from './bench/bundles.ts'
import { measureCamera } from './bench/camera.ts'
import { measureCards } from './bench/cards.ts'
import { measureClick } from './bench/click.ts'
import { type Comparison, headline, lineOf } from './bench/comparison.ts'
import { measureFirstPaint } from './bench/first-paint.ts'
import { measureItems } from './bench/items.ts'
import { measureLaunch } from './bench/launch.ts'
import { measureLivePreset } from './bench/live-preset.ts'
import { measureLiveRequests } from './bench/live-requests.ts'
import { measureMemory } from './bench/memory.ts'
import { measureCatalogue } from './bench/model-scan.ts'
import { measurePanel } from './bench/panel.ts'
import { measureSaving } from './bench/saving.ts'
import { measureTabs } from './bench/tabs.ts'
import { measureVirusScanner } from './bench/virus-scanner.ts'
import { measureWorkflow } from './bench/workflow.ts'

/**
 * Compares the program's speed with the least possible effort: `npm run bench`, or `npm run bench -- memory` for one
 * measurement.
 */
const measurements: Readonly<Record<string, () => Promise<readonly Comparison[]>>> = {
  start: measureFirstPaint,
  launch: measureLaunch,
  scanner: measureVirusScanner,
  live: measureLiveRequests,
  panel: measurePanel,
  cards: measureCards,
  items: measureItems,
  tabs: measureTabs,
  camera: measureCamera,
  click: measureClick,
  saving: measureSaving,
  command: measureBackend,
  catalogue: measureCatalogue,
  bundles: measureBundles,
  memory: measureMemory,
  workflow: measureWorkflow,
  'live-preset': measureLivePreset,
}

const wanted = process.argv.slice(2)
console.log(headline)
for (const [name, measure] of Object.entries(measurements)) {
  // Without names, everything runs. Names only filter, so `memory start` still runs start first,
  // in the order of the record.
  if (wanted.length > 0 && !wanted.includes(name)) continue
  // A row can only be printed once its whole measurement has finished. A measurement that fails
  // ends the run.
  for (const comparison of await measure()) console.log(lineOf(comparison))
}
