/*
 * Builds the manifest entry of an asset from a short description, and defines the shapes that pass
 * between the asset builders and the package. Builders make a pair for each asset, and the pairs
 * are split into two lists at the end. Working in pairs keeps both lists the same length and in
 * the same order.
 */
import type { UnknownRecord } from '../../../../../../shared/records.ts'
import { protectionRecords } from './protection.ts'

/** An asset as listed in the package's manifest. */
export interface PackageAsset extends UnknownRecord {
  readonly assetId: string
  readonly domain: string
  readonly title: string
  readonly storage: 'managed-cache'
  readonly runtimeProtection: string
  readonly protection: UnknownRecord
  readonly payload: AssetPayload
  readonly payloadPath: string
  readonly configData: UnknownRecord | null
}

export interface AssetPayload extends UnknownRecord {
  readonly path: string
  readonly originalName: string
  readonly encrypted: boolean
}

/** Tells the backend where an asset's file is, or what to write instead of a file. */
export interface PackageExportAsset extends UnknownRecord {
  /**
   * Just the id is fixed, because ordinary assets and scene files add different members.
   */
  readonly assetId: string
}

/**
 * Both halves describe the same asset and carry the same `assetId`.
 */
export interface AssetPair {
  readonly asset: PackageAsset
  readonly exportAsset: PackageExportAsset
}

export interface AssetLists {
  readonly assets: readonly PackageAsset[]
  readonly exportAssets: readonly PackageExportAsset[]
}

export interface AssetDescription {
  readonly assetId: string
  readonly domain: string
  readonly title: string
  readonly path: string
  readonly originalName: string
  readonly runtimeProtection: string
  readonly configData: UnknownRecord | null
}

export function packageAsset(described: AssetDescription): PackageAsset {
  const { assetId, domain, title, path, originalName, configData } = described
  // All protection members follow from one text: `encrypted-vfs` gives `encrypted: true` and the
  // mode `encrypted_payload`, and any other text gives `false` and `plain`.
  const { isEncrypted, runtimeProtection, protection } = protectionRecords(described.runtimeProtection)
  // A background is an image already, so its own payload path serves as cover and preview. Other
  // domains get empty records.
  const isBackground = domain === 'backgrounds'
  return {
    assetId,
    domain,
    title,
    storage: 'managed-cache',
    runtimeProtection,
    protection,
    payload: { path, originalName, encrypted: isEncrypted, sha256: '' },
    payloadPath: path,
    sha256: '',
    cover: isBackground ? { mode: 'self', path } : {},
    preview: isBackground ? { image: path } : {},
    configData,
  }
}

export function listsOf(pairs: readonly AssetPair[]): AssetLists {
  return { assets: pairs.map(({ asset }) => asset), exportAssets: pairs.map(({ exportAsset }) => exportAsset) }
}
