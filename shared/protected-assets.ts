/** Marks payloads that stay encrypted on disk and are decrypted only while VTube Studio uses them. */
export const RUNTIME_DECRYPTION = 'runtime_only'
