import { readFileSync } from 'node:fs'
import path from 'node:path'
import { insideFolder } from '../../platform/files.ts'
import type { ModelCatalogEntry } from '../../shared/model-catalog.ts'
import { isRecord, textOf, type UnknownRecord } from '../../shared/records.ts'
import { textMembers } from '../../shared/text.ts'
import { parseForeignJson } from '../json-file.ts'

export const configurationExtension = '.vtube.json'
const modelExtension = '.model3.json'

export interface PlainModel {
  readonly entry: Omit<ModelCatalogEntry, 'size' | 'iconBase64'>
  /** Path of the model's icon, or null. The file may not exist. */
  readonly icon: string | null
  /** False when the configuration can't be read, since another program may be writing it. */
  readonly isRead: boolean
}

/** Reads the models in a folder of VTube Studio: one for each configuration file. */
export function readPlainModels(folder: string, names: readonly string[]): PlainModel[] {
  const configurations = names.filter(name => name.endsWith(configurationExtension))
  // A new model has no configuration until VTube Studio starts
  const files = configurations.length > 0 ? configurations : names.filter(name => name.endsWith(modelExtension))
  return files.map(name => readPlainModel(folder, name))
}

function readPlainModel(folder: string, name: string): PlainModel {
  const file = path.join(folder, name)
  const stem = name.slice(0, -(name.endsWith(modelExtension) ? modelExtension : configurationExtension).length)
  const entry = { path: file, id: file, name: stem, author: '', source_type: 'plain' } as const
  const text = textIn(file)
  const isRead = text !== null
  const content = parseConfiguration(text ?? '')
  if (!content) return { entry: { ...entry, product_name: stem, model_name: stem, ...unreadable }, icon: null, isRead }
  const shownName = textOf(content.Name) || stem
  const id = textOf(content.ModelID) || file
  // The icon is a file name inside the model's folder
  const icon = isRecord(content.FileReferences) ? textOf(content.FileReferences.Icon) : ''
  const shown = { ...entry, id, product_name: shownName, model_name: shownName }
  return { entry: shown, icon: insideFolder(folder, icon), isRead }
}

const unreadable = {
  corrupted: true,
  ...textMembers('corrupt_error', {
    zh: '模型配置文件无法读取',
    en: "The model's configuration file cannot be read",
    ja: 'モデルの設定ファイルを読み取れません',
  }),
} as const

function textIn(file: string): string | null {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return null
  }
}

/** Parses a model's configuration file. Null when the text is damaged. */
export function parseConfiguration(text: string): UnknownRecord | null {
  try {
    const content = parseForeignJson(text)
    return isRecord(content) ? content : null
  } catch {
    return null
  }
}
