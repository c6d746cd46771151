/*
 * Runs the type check, the linter and the tests in turn, each as a child process, and derives one
 * exit code from them. With arguments, which Vitest gets as filters, only the tests run. Vitest
 * leaves its counts in a JSON report in a temporary folder, which `count` deletes after reading.
 */
import { spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { root, setUp } from './setup.mjs'

const node = setUp()
const folder = mkdtempSync(path.join(os.tmpdir(), 'launcher-test-'))
const report = path.join(folder, 'report.json')
const filters = process.argv.slice(2)

const checks = [
  ['Types', 'typescript/bin/tsc', ['--noEmit']],
  ['Lint', '@biomejs/biome/bin/biome', ['check', '--error-on-warnings', '.']],
]
const failedChecks = filters.length > 0 ? 0 : checks.filter(([name, tool, items]) => !run(name, tool, items)).length
const testsPassed = run('Tests', 'vitest/vitest.mjs', [
  'run',
  '--reporter=default',
  '--reporter=json',
  `--outputFile.json=${report}`,
  ...filters,
])

const { passed, failed } = count()
console.log(`${passed} passed, ${failed + failedChecks} failed`)
process.exitCode = testsPassed && failed + failedChecks === 0 && passed > 0 ? 0 : 1

function run(name, tool, items) {
  console.log(`\n${name}`)
  const result = spawnSync(node, [path.join(root, 'node_modules', tool), ...items], { cwd: root, stdio: 'inherit' })
  // `status` is null when a signal ended the process, which counts as a failure too.
  return result.status === 0
}

/** Reads the number of passed and failed tests. A run without a report counts as one failure. */
function count() {
  try {
    const { numPassedTests, numFailedTests, success } = JSON.parse(readFileSync(report, 'utf8'))
    // A run can fail without a failed test, such as when a test file can't be loaded: 0 then
    // becomes 1.
    return { passed: numPassedTests, failed: numFailedTests || (success ? 0 : 1) }
  } catch {
    return { passed: 0, failed: 1 }
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}
