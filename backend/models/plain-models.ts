import { readFileSync } from 'node:fs'
import path from 'node:path'
import { insideFolder } from '../../platform/files.ts'
import type { ModelCatalogEntry } from '../../shared/model-catalog.ts'
import { isRecord, textOf } from '../../shared/records.ts'
import { parseForeignJson } from '../json-file.ts'

export const configurationEnding = '.vtube.json'
const modelEnding = '.model3.json'

export interface PlainModel {
  readonly entry: Omit<ModelCatalogEntry, 'size' | 'iconBase64'>
  /** The file of its picture, which may be missing, or null. */
  readonly icon: string | null
}

/** The models of one folder that VTube Studio reads: one for each configuration, mostly a single one. */
export function readPlainModels(folder: string, names: readonly string[]): PlainModel[] {
  const configurations = names.filter(name => name.endsWith(configurationEnding))
  // VTube Studio writes the configuration of a new model when it starts
  const files = configurations.length > 0 ? configurations : names.filter(name => name.endsWith(modelEnding))
  return files.map(name => readPlainModel(folder, name))
}

function readPlainModel(folder: string, name: string): PlainModel {
  const file = path.join(folder, name)
  const stem = name.slice(0, -(name.endsWith(modelEnding) ? modelEnding : configurationEnding).length)
  const entry = { path: file, id: file, name: stem, author: '', source_type: 'plain' } as const
  const content = readConfiguration(file)
  if (!content) return { entry: { ...entry, product_name: stem, model_name: stem, ...unreadable }, icon: null }
  const shownName = textOf(content.Name) || stem
  const id = textOf(content.ModelID) || file
  // VTube Studio names a file in the model's own folder
  const icon = isRecord(content.FileReferences) ? textOf(content.FileReferences.Icon) : ''
  return { entry: { ...entry, id, product_name: shownName, model_name: shownName }, icon: insideFolder(folder, icon) }
}

const unreadable = {
  corrupted: true,
  corrupt_error: '模型配置文件无法读取',
  corrupt_error_en: "The model's configuration file cannot be read",
  corrupt_error_ja: 'モデルの設定ファイルを読み取れません',
} as const

function readConfiguration(file: string) {
  try {
    const content = parseForeignJson(readFileSync(file, 'utf8'))
    return isRecord(content) ? content : null
  } catch {
    return null
  }
}
