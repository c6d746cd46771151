import { appendFileSync, mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { maskText } from './lib/log-masking.ts'

type Level = 'INFO' | 'WARN' | 'ERROR'

/** The launcher's debug log: one file, emptied at each start, echoed to the console. Secrets are masked in the file. */
export class DebugLogger {
  readonly #file: string

  constructor(folder: string) {
    this.#file = path.join(folder, 'launcher-debug.log')
    try {
      mkdirSync(folder, { recursive: true })
      writeFileSync(this.#file, `=== 启动器调试日志 ===\n启动时间: ${new Date().toISOString()}\n\n`)
    } catch (error) {
      console.error('无法创建日志文件:', error)
    }
  }

  getLogPath(): string {
    return this.#file
  }

  info(...args: unknown[]): void {
    this.log('INFO', ...args)
  }

  warn(...args: unknown[]): void {
    this.log('WARN', ...args)
  }

  error(...args: unknown[]): void {
    this.log('ERROR', ...args)
  }

  log(level: Level, ...args: unknown[]): void {
    try {
      const text = maskText(args.map(plainText).join(' '))
      appendFileSync(this.#file, `[${new Date().toISOString()}] [${level}] ${text}\n`)
    } catch {
      // a full or locked disk must not stop the launcher
    }
    if (level === 'ERROR') console.error(...args)
    else console.log(...args)
  }
}

function plainText(value: unknown): string {
  return typeof value === 'object' ? JSON.stringify(value, null, 2) : String(value)
}
