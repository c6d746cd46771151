import { readFileSync } from 'node:fs'
import path from 'node:path'
import { parseUnityJson, shaped } from './unity-json.ts'
import type { VtsFolder } from './vts-folder.ts'

const CONFIG_FILE = 'vts_config.json'

const configTemplate = {
  StringData: [{ Key: '', Value: '' }],
  IntData: [{ Key: '', Value: 0 }],
  FloatData: [{ Key: '', Value: 0 }],
  BoolData: [{ Key: '', Value: false }],
}

type Configuration = typeof configTemplate

/** `vts_config.json`: read at the start, kept in memory, written when the user changes something and at the end. */
export class ProgramConfig {
  readonly #folder: VtsFolder
  readonly #file: string
  #content: Configuration

  constructor(folder: VtsFolder) {
    this.#folder = folder
    this.#file = path.join(folder.folders.config, CONFIG_FILE)
    this.#content = this.#read()
  }

  get apiOn(): boolean {
    return this.#content.BoolData.find(entry => entry.Key === 'Config_StartAPI')?.Value ?? false
  }

  set apiOn(on: boolean) {
    put(this.#content.BoolData, 'Config_StartAPI', on)
  }

  get apiPort(): number {
    return portIn(this.#content)
  }

  /** Path of the model's file, from the folder of all models. */
  get lastModel(): string {
    return this.#content.StringData.find(entry => entry.Key === 'Config_LastModelPath')?.Value ?? ''
  }

  set lastModel(file: string) {
    put(this.#content.StringData, 'Config_LastModelPath', file)
  }

  save(): void {
    this.#folder.save(this.#file, this.#content)
  }

  /** For a version that leaves the file alone: only the last model goes into what stands there now. */
  saveLastModelOnly(): void {
    const { lastModel } = this
    this.#content = this.#read()
    this.lastModel = lastModel
    this.save()
  }

  #read(): Configuration {
    return this.#folder.read(this.#file, configTemplate) ?? { StringData: [], IntData: [], FloatData: [], BoolData: [] }
  }
}

/** The port in the file, for those outside the program. */
export function configuredPort(configFolder: string): number {
  const content = parseUnityJson(readFileSync(path.join(configFolder, CONFIG_FILE), 'utf8'))
  return portIn(shaped(content, configTemplate))
}

/** VTube Studio keeps the port as text. */
function portIn({ StringData }: Configuration): number {
  return Number(StringData.find(entry => entry.Key === 'Config_APIPort')?.Value) || 8001
}

function put<Value>(entries: { Key: string; Value: Value }[], key: string, value: Value): void {
  const entry = entries.find(candidate => candidate.Key === key)
  if (entry) entry.Value = value
  else entries.push({ Key: key, Value: value })
}
