import { defineConfig } from 'vitest/config'
import { BaseSequencer, type TestSpecification } from 'vitest/node'

/** What takes minutes and begins last keeps the whole run waiting. */
const longest = ['/e2e/hardest-mood', '/app/scripts/release/', '/e2e/', '']

/** Until Vitest has seen the files run, it goes by their size, and the longest journey is the smallest file. */
class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const place = ({ moduleId }: TestSpecification) => longest.findIndex(part => moduleId.includes(part))
    return (await super.sort(files)).sort((one, other) => place(one) - place(other))
  }
}

export default defineConfig({
  test: {
    include: ['{app,shared,backend,platform,simulators,e2e}/**/*.test.ts'],
    pool: 'forks',
    // Journeys start a browser each; more at once only slow each other down.
    maxWorkers: 6,
    sequence: { sequencer: LongestFirst },
    // A failed test shows what the program has logged.
    silent: 'passed-only',
    // Only what hangs may reach these limits. On a busy machine, everything takes five times as long.
    testTimeout: 300_000,
    hookTimeout: 300_000,
    // Journeys depend on many processes. The report names those that needed a second try: look into them.
    retry: 1,
    // Children of a busy machine begin late.
    expect: { poll: { timeout: 15_000 } },
  },
})
