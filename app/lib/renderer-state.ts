import { readFileSync } from 'node:fs'
import path from 'node:path'
import { replaceFileSync, setAsideSync } from '../../platform/files.ts'
import { userDataFolder } from '../../platform/folders.ts'
import { isRecord, type UnknownRecord } from '../../shared/records.ts'
import { errorText } from '../../shared/results.ts'

export const SHARED_RENDERER_STATE_FILE = 'shared-renderer-state.json'

/**
 * The page's settings outside the page: one member per storage key. A damaged file counts as empty and is kept beside.
 * A file that cannot be read at this moment is another matter: that throws, or the next write would drop every key.
 */
export function readSharedRendererState(): UnknownRecord {
  const text = readText(stateFile())
  try {
    return parsed(text)
  } catch (error) {
    console.error('[SharedState] 读取失败:', errorText(error))
    keepDamaged(stateFile())
    return {}
  }
}

/** As above, but leaves a damaged file to whoever reads it next, and throws. */
export function peekSharedRendererState(): UnknownRecord {
  return parsed(readText(stateFile()))
}

export function writeSharedRendererState(content: UnknownRecord): boolean {
  const file = stateFile()
  try {
    replaceFileSync(file, JSON.stringify(content, null, 2), `${file}.tmp_${process.pid}_${Date.now()}`)
    return true
  } catch (error) {
    console.error('[SharedState] 保存失败:', errorText(error))
    return false
  }
}

export function readSharedRendererStateKey(key: string): unknown {
  if (!key) return null
  const content = readSharedRendererState()
  return Object.hasOwn(content, key) ? content[key] : null
}

export function writeSharedRendererStateKey(key: string, value: unknown): boolean {
  if (!key) return false
  try {
    return writeSharedRendererState({ ...readSharedRendererState(), [key]: value })
  } catch (error) {
    console.error('[SharedState] 保存失败:', errorText(error))
    return false
  }
}

function parsed(text: string | null): UnknownRecord {
  const value: unknown = text ? JSON.parse(text) : {}
  return isRecord(value) ? value : {}
}

function stateFile(): string {
  return path.join(userDataFolder(), SHARED_RENDERER_STATE_FILE)
}

/** Null when there is no file. Another program may hold it for a moment, so one more look before giving up. */
function readText(file: string): string | null {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return readFileSync(file, 'utf8')
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
      if (attempt === 3) {
        console.error('[SharedState] 读取失败:', errorText(error))
        throw error
      }
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 20)
    }
  }
}

function keepDamaged(file: string): void {
  try {
    console.error('[SharedState] 已备份损坏状态文件:', setAsideSync(file))
  } catch (error) {
    console.error('[SharedState] 备份损坏状态文件失败:', errorText(error))
  }
}
