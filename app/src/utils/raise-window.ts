/** Brings the window to the front, so that the user sees a message. */
export async function raiseWindow(): Promise<void> {
  try {
    await globalThis.launcher?.flashWindow()
  } catch {
    // The message is on the page in any case
  }
}
