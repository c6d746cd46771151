import type { LivePreset } from '../../../../bridge/live-presets.ts'

/** Names a preset in the marks below. */
export function livePresetRuntimeKey({ packageId, livePresetId }: PresetName): string {
  return `${packageId}:${livePresetId}`
}

export type PresetName = Pick<LivePreset, 'packageId' | 'livePresetId'>

/** One use of a preset, from the click on. Later uses have higher numbers. */
export interface PresetUse {
  readonly key: string
  readonly number: number
}

/**
 * Which preset is on its way to the stage, which one plays, and which has left its scene there. VTube Studio is one
 * stage, so all pages with presets share these marks.
 */
export class PresetStage {
  readonly #watchers = new Set<() => void>()
  readonly #preparing = new Set<PresetUse>()
  #uses = 0
  #playing: { readonly use: PresetUse; readonly stop: () => void } | null = null
  #activeKey = ''

  /** Null while the same preset is being prepared already. */
  begin(key: string): PresetUse | null {
    if (this.isPreparing(key)) return null
    this.#uses += 1
    const use = { key, number: this.#uses }
    this.#preparing.add(use)
    this.#tell()
    return use
  }

  /** False once a newer use takes the stage, or the user has given it up. */
  isWanted(use: PresetUse): boolean {
    return this.#preparing.has(use)
  }

  endPreparing(use: PresetUse): void {
    if (this.#preparing.delete(use)) this.#tell()
  }

  /** What plays makes way for it, and so does what was asked for earlier and would only flash up. */
  clearWayFor(use: PresetUse): void {
    this.#empty(earlier => earlier.number < use.number)
  }

  /** It has the stage from now on. */
  enter(use: PresetUse, stop: () => void): void {
    this.clearWayFor(use)
    this.#preparing.delete(use)
    this.#playing = { use, stop }
    this.#tell()
  }

  /** What was there before goes with the beginning of the show. */
  beginPlaying(use: PresetUse): void {
    if (this.#playing?.use !== use) return
    this.#activeKey = ''
    this.#tell()
  }

  /** A show that was played to its end leaves its scene. */
  leave(use: PresetUse, hasPlayed: boolean): void {
    if (this.#playing?.use !== use) return
    this.#playing = null
    if (hasPlayed) this.#activeKey = use.key
    this.#tell()
  }

  /** False when nothing played. */
  stop(): boolean {
    const playing = this.#playing
    this.#playing = null
    playing?.stop()
    if (playing) this.#tell()
    return playing !== null
  }

  /** Ends all that plays or is about to. */
  clear(): void {
    this.#activeKey = ''
    this.#empty(() => true)
  }

  /** Ends one preset. Another that the user has asked for since still comes. */
  end(key: string): void {
    this.#activeKey = ''
    this.#giveUp(use => use.key === key)
    if (!this.isRunning(key) || !this.stop()) this.#tell()
  }

  #empty(isGivenUp: (use: PresetUse) => boolean): void {
    this.#giveUp(isGivenUp)
    if (!this.stop()) this.#tell()
  }

  #giveUp(isGivenUp: (use: PresetUse) => boolean): void {
    for (const use of this.#preparing) if (isGivenUp(use)) this.#preparing.delete(use)
  }

  isPreparing(key: string): boolean {
    return [...this.#preparing].some(use => use.key === key)
  }

  get isPlaying(): boolean {
    return this.#playing !== null
  }

  isRunning(key: string): boolean {
    return this.#playing?.use.key === key
  }

  isActive(key: string): boolean {
    return this.#activeKey === key
  }

  /** Gives the function that ends it. */
  watch(react: () => void): () => void {
    this.#watchers.add(react)
    return () => this.#watchers.delete(react)
  }

  #tell(): void {
    for (const react of this.#watchers) react()
  }
}

export const presetStage = new PresetStage()
