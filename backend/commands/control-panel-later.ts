/*
 * Supplies a command that answers with a fixed failure, and declares the data of a scene's layers.
 * The command ignores its arguments and resolves instead of throwing, so callers treat it like any
 * other failed answer. One `SceneLayers` describes a scene and holds its list of `SceneLayer`
 * entries.
 */
import type { Command } from '../command.ts'
import { failed } from '../vts/errors.ts'

export const notAvailableYet: Command = async () => failed({ zh: '此功能尚未提供', en: 'This is not available yet' })

export interface SceneLayers {
  readonly sceneKey: string
  /** Tells a later save whether somebody has changed the scene meanwhile. */
  readonly sourceSha256: string
  readonly sceneName: string
  readonly fileName: string
  readonly sourceVtsVersion: string
  readonly items: readonly SceneLayer[]
}

export interface SceneLayer {
  readonly index: number
  readonly itemKey: string
  readonly name: string
  readonly isWeb: boolean
  readonly positionX: number
  readonly positionY: number
  readonly size: number
  readonly rotation: number
  readonly order: number
  readonly locked: boolean
  readonly pinned: boolean
  readonly pinnedModel: string
  readonly pinnedArtMesh: string
  readonly muted: boolean
  readonly interactable: boolean
}

export interface SavedSceneLayers {
  readonly changed: boolean
}
