import { type ProductData, readProduct, stemOf } from '../models/encrypted-models.ts'
import { DamagedFile } from '../models/sealed-file.ts'
import { fileInUse, RuntimeFailure } from './failures.ts'

/** A model file that cannot be read or decrypted to its end. */
export interface DamagedModel {
  readonly path: string
  readonly name: string
  /** Null when not even the readable part is whole. */
  readonly product: ProductData | null
  /** It may be whole: the system does not let us read it now. */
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

/** Ends the command when there are any. */
export function throwDamaged(damaged: readonly DamagedModel[]): void {
  const inUse = damaged.find(model => model.isInUse)
  if (inUse) throw fileInUse(inUse.path)
  if (damaged.some(({ product }) => product === null)) throw damagedFailure(damaged, 'DAT_CORRUPTED')
  if (damaged.length > 0) throw damagedFailure(damaged, 'DECRYPT_FAILED')
}

/** `full_decrypt_failed` marks files that tell what they are, so that the right replacement can be found. */
export function damagedFailure(damaged: readonly DamagedModel[], code: string): RuntimeFailure {
  const names = damaged.map(({ name }) => `${name}.dat`).join(', ')
  const text = {
    zh: `模型文件不完整或已损坏：${names}`,
    en: `Incomplete or damaged model files: ${names}`,
    ja: `モデルファイルが不完全か破損しています：${names}`,
  }
  return new RuntimeFailure(code, text, {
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
