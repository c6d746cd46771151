import { appendFileSync } from 'node:fs'

/** Loaded before a program, it writes down how much memory that has needed at most, in mebibytes. */
process.on('exit', () => {
  appendFileSync(String(process.env.BENCH_MEMORY), `${process.resourceUsage().maxRSS / 1024}\n`)
})
