import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { type ProductData, writeEncryptedModel } from '../../backend/models/encrypted-models.ts'
import { artFolder, type SampleModel, sampleModels, writeSampleModel } from '../vts/sample-models.ts'
import { assetFolders } from '../vts/vts-folder.ts'

/** Product names of the encrypted sample models. */
const productNames: Readonly<Record<string, string>> = {
  Mochi: '糯米兔',
  Kohaku_v3: '琥珀狐 · 夏日祭典',
  Lumen_Starlight: '星见流明 · 冬夜星空演唱会限定服装',
  Bitto_2: '比特 2.0',
  Yuzu: '柚子园丁',
}

/**
 * Adds sample models for the launcher to a VTube Studio folder: encrypted ones, a damaged one, and an unencrypted one
 * without an icon.
 */
export async function makeSampleModels(vtsFolder: string): Promise<void> {
  const encrypted = sampleModels.filter(model => !model.isPlain)
  await Promise.all(encrypted.map(model => writeModelFile(vtsFolder, model)))
  writeFileSync(
    path.join(vtsFolder, 'aurora_v2.dat'),
    readFileSync(path.join(vtsFolder, 'Mochi.dat')).subarray(0, 2000),
  )
  const bare = {
    ...encrypted[0],
    folderName: 'rig_test_04',
    name: 'rig_test_04',
    modelID: '4'.repeat(32),
  } as SampleModel
  const folder = path.join(assetFolders(vtsFolder).models, bare.folderName)
  writeSampleModel(folder, bare)
  rmSync(path.join(folder, 'icon.png'))
}

/** Encrypts a sample model into a VTube Studio folder. Returns the file's path. */
export async function writeModelFile(vtsFolder: string, model: SampleModel, productName = ''): Promise<string> {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'sample-model-'))
  try {
    writeSampleModel(folder, model)
    const file = path.join(vtsFolder, `${model.folderName}.dat`)
    const product = productOf(model)
    await writeEncryptedModel(folder, { ...product, product_name: productName || product.product_name }, file)
    return file
  } finally {
    rmSync(folder, { recursive: true })
  }
}

/** Creates many models for measurements. Every second one is encrypted, and all have icons. */
export async function makeManyModels(vtsFolder: string, count: number): Promise<void> {
  const { models } = assetFolders(vtsFolder)
  for (let index = 0; index < count; index += 1) {
    const sample = sampleModels[index % sampleModels.length] as SampleModel
    const modelID = index.toString(16).padStart(32, '0')
    const model = { ...sample, folderName: `model_${index}`, name: `${sample.name} ${index}`, modelID }
    const folder = path.join(models, model.folderName)
    writeSampleModel(folder, model)
    if (index % 2 === 0) continue
    await writeEncryptedModel(folder, productOf(model), path.join(vtsFolder, `${model.folderName}.dat`))
    rmSync(folder, { recursive: true })
  }
}

function productOf({ folderName, name, author, art }: SampleModel): ProductData {
  const image = readFileSync(path.join(artFolder, art)).toString('base64')
  return {
    product_name: productNames[folderName] ?? name,
    model_name: name,
    author,
    is_free: folderName === 'Yuzu',
    icon: `data:image/png;base64,${image}`,
  }
}
