import { type ActionFailure, failureWithCode } from '../failures.ts'
import { checkModel, type ProductData, readProduct, stemOf } from '../models/encrypted-models.ts'
import { DamagedFile } from '../models/sealed-file.ts'
import { fileInUse } from './failures.ts'

/** A model file that can't be read or decrypted completely. */
export interface DamagedModel {
  readonly path: string
  readonly name: string
  /** Null when the product data are damaged, too. */
  readonly product: ProductData | null
  /** Path of a file that the system refuses to read now, so that the model may be undamaged; or null. */
  readonly refusedFile: string | null
}

export function describeDamaged(file: string): DamagedModel {
  const name = stemOf(file)
  try {
    return { path: file, name, product: readProduct(file), refusedFile: null }
  } catch (error) {
    return { path: file, name, product: null, refusedFile: error instanceof DamagedFile ? null : file }
  }
}

/** Throws the failure for the user if there are damaged models. */
export function throwDamaged(damaged: readonly DamagedModel[]): void {
  const refusedFile = damaged.find(model => model.refusedFile !== null)?.refusedFile
  if (refusedFile) throw fileInUse(refusedFile)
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

/** Decrypts a whole model file. Returns the stamp under which it is remembered as damaged; null when it is intact. */
export function findDamage(file: string, stamp: string): string | null {
  try {
    checkModel(file)
    return null
  } catch (error) {
    return damageStampOf(error, file, stamp)
  }
}

/** Stamp of a model file that could not be read. The next preparation tries it again. */
export const unreadable = ''

/**
 * Returns the stamp under which a model file is remembered as damaged, or `unreadable` when it may be intact. Throws
 * errors that would stop the other models, too, such as a full disk.
 */
export function damageStampOf(error: unknown, file: string, stamp: string): string {
  const { path: place, code = '', syscall } = error as NodeJS.ErrnoException
  // Errors while reading, such as for a bad sector, name no file. Only the model file is read here
  if (place === file || syscall === 'read') return unreadable
  // Errors that don't come from the system are caused by the model file
  if (error instanceof DamagedFile || !syscall || fileNameErrors.includes(code)) return stamp
  throw error
}
/** Errors for file names in the model that the system doesn't allow. */
const fileNameErrors = ['ENAMETOOLONG', 'EINVAL', 'EISDIR', 'ENOTDIR', 'EEXIST']
