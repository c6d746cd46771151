/** Brings the window to the front: a message behind other windows would be missed. */
export async function raiseWindow(): Promise<void> {
  try {
    await globalThis.launcher?.flashWindow()
  } catch {
    // The message is on the page all the same
  }
}
