import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['{app,shared,backend,platform,simulators,e2e}/**/*.test.ts'],
    pool: 'forks',
    // Journeys start a browser each; more at once only slow each other down.
    maxWorkers: 6,
    testTimeout: 30_000,
    hookTimeout: 60_000,
    // Journeys depend on many processes. The report names those that needed a second try: look into them.
    retry: 1,
    // Children of a busy machine begin late.
    expect: { poll: { timeout: 15_000 } },
  },
})
