import { appendFileSync } from 'node:fs'

/** Loaded into a Node program to log its peak memory in mebibytes when it ends. */
process.on('exit', () => {
  appendFileSync(String(process.env.BENCH_MEMORY), `${process.resourceUsage().maxRSS / 1024}\n`)
})
