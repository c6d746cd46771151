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

/**
 * Settings in `vts_config.json`. Read at the start, and written when the user changes one and when the program ends.
 */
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

  /** Path of the last loaded model's file, relative to the model folder. */
  get lastModel(): string {
    return this.#content.StringData.find(entry => entry.Key === 'Config_LastModelPath')?.Value ?? ''
  }

  set lastModel(file: string) {
    put(this.#content.StringData, 'Config_LastModelPath', file)
  }

  save(): void {
    this.#folder.save(this.#file, this.#content)
  }

  /** Saves only the last model, and keeps all other settings in the file as they are now. */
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

/** Reads the plugin API's port from the file, without the program. */
export function configuredPort(configFolder: string): number {
  const content = parseUnityJson(readFileSync(path.join(configFolder, CONFIG_FILE), 'utf8'))
  return portIn(shaped(content, configTemplate))
}

/** Returns the port, which VTube Studio stores as text. */
function portIn({ StringData }: Configuration): number {
  return Number(StringData.find(entry => entry.Key === 'Config_APIPort')?.Value) || 8001
}

function put<Value>(entries: { Key: string; Value: Value }[], key: string, value: Value): void {
  const entry = entries.find(candidate => candidate.Key === key)
  if (entry) entry.Value = value
  else entries.push({ Key: key, Value: value })
}
