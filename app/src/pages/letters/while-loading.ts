import { hideLoading, showLoading } from '../../utils/loading-overlay.ts'

/** Covers the window and says what is being done, until it has ended in any way. */
export async function whileLoading<Result>(text: string, work: Promise<Result>): Promise<Result> {
  showLoading(text)
  try {
    return await work
  } finally {
    hideLoading()
  }
}
