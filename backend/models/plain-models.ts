import { readFileSync } from 'node:fs'
import path from 'node:path'
import { insideFolder } from '../../platform/files.ts'
import type { ModelCatalogEntry } from '../../shared/model-catalog.ts'
import { isRecord, textOf } from '../../shared/records.ts'
import { parseForeignJson } from '../json-file.ts'

export const configurationEnding = '.vtube.json'
const modelEnding = '.model3.json'

/** Larger pictures are left out: the page would carry them along with every list. */
const largestIcon = 512 * 1024

/** The models of one folder that VTube Studio reads: one for each configuration, mostly a single one. */
export function readPlainModels(folder: string, names: readonly string[]): ModelCatalogEntry[] {
  const configurations = names.filter(name => name.endsWith(configurationEnding))
  // VTube Studio writes the configuration of a new model when it starts
  const files = configurations.length > 0 ? configurations : names.filter(name => name.endsWith(modelEnding))
  return files.map(name => readPlainModel(folder, name))
}

function readPlainModel(folder: string, name: string): ModelCatalogEntry {
  const file = path.join(folder, name)
  const stem = name.slice(0, -(name.endsWith(modelEnding) ? modelEnding : configurationEnding).length)
  const entry = { path: file, id: file, name: stem, author: '', size: 0, source_type: 'plain' } as const
  const content = readConfiguration(file)
  if (!content) return { ...entry, product_name: stem, model_name: stem, ...unreadable }
  const shownName = textOf(content.Name) || stem
  const icon = isRecord(content.FileReferences) ? readIcon(folder, content.FileReferences.Icon) : ''
  return {
    ...entry,
    id: textOf(content.ModelID) || file,
    product_name: shownName,
    model_name: shownName,
    ...(icon && { iconBase64: icon }),
  }
}

const unreadable = {
  corrupted: true,
  corrupt_error: '模型配置文件无法读取',
  corrupt_error_en: "The model's configuration file cannot be read",
} as const

function readConfiguration(file: string) {
  try {
    const content = parseForeignJson(readFileSync(file, 'utf8'))
    return isRecord(content) ? content : null
  } catch {
    return null
  }
}

/** VTube Studio names a file in the model's own folder. */
function readIcon(folder: string, name: unknown): string {
  const file = insideFolder(folder, name)
  const type = file && imageTypes[path.extname(file).toLowerCase()]
  if (!type) return ''
  try {
    const content = readFileSync(file)
    return content.length > largestIcon ? '' : `data:${type};base64,${content.toString('base64')}`
  } catch {
    return ''
  }
}

const imageTypes: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
}
