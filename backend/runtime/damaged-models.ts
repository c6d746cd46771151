import { type ActionFailure, failureWithCode } from '../failures.ts'
import { type ProductData, readProduct, stemOf } from '../models/encrypted-models.ts'
import { DamagedFile } from '../models/sealed-file.ts'
import { fileInUse } from './failures.ts'

/** A model file that can't be read or decrypted completely. */
export interface DamagedModel {
  readonly path: string
  readonly name: string
  /** Null when the product data are damaged, too. */
  readonly product: ProductData | null
  /** True when the system refuses to read the file, which may be undamaged. */
  readonly isInUse: boolean
}

export function describeDamaged(file: string): DamagedModel {
  const name = stemOf(file)
  try {
    return { path: file, name, product: readProduct(file), isInUse: false }
  } catch (error) {
    return { path: file, name, product: null, isInUse: !(error instanceof DamagedFile) }
  }
}

/** Throws the failure for the user if there are damaged models. */
export function throwDamaged(damaged: readonly DamagedModel[]): void {
  const unreadable = damaged.find(model => model.isInUse)
  if (unreadable) throw fileInUse(unreadable.path)
  if (damaged.some(({ product }) => product === null)) throw damagedFailure(damaged, 'DAT_CORRUPTED')
  if (damaged.length > 0) throw damagedFailure(damaged, 'DECRYPT_FAILED')
}

/**
 * Describes damaged models for the user. Those with `full_decrypt_failed` have readable product data, so a replacement
 * can be found.
 */
export function damagedFailure(damaged: readonly DamagedModel[], code: string): ActionFailure {
  const names = damaged.map(({ name }) => `${name}.dat`).join(', ')
  const text = {
    zh: `模型文件不完整或已损坏：${names}`,
    en: `Incomplete or damaged model files: ${names}`,
    ja: `モデルファイルが不完全か破損しています：${names}`,
  }
  return failureWithCode(code, text, {
    corrupted_files: damaged.map(({ path }) => path),
    repairable_dat_files: damaged.map(({ path, name, product }) => ({
      path,
      full_decrypt_failed: product !== null,
      product_name: product?.product_name ?? '',
      model_name: product?.model_name ?? '',
      name,
    })),
  })
}
