import { readFileSync } from 'node:fs'
import path from 'node:path'
import { getAsset } from 'node:sea'
import { isPackaged } from './shared.ts'

let version: string | undefined

export function appVersion(): string {
  version ??= String(JSON.parse(packageText()).version)
  return version
}

function packageText(): string {
  if (isPackaged) return getAsset('package.json', 'utf8')
  return readFileSync(path.join(import.meta.dirname, '..', '..', 'package.json'), 'utf8')
}
