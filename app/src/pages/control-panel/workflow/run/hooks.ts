import type { PlayableStep } from '../records.ts'

/** What a run tells its owner. */
export interface ExecutorHooks {
  readonly onStart?: () => void
  readonly onStepStart?: (step: PlayableStep) => void
  /** However it went. */
  readonly onStepFinish?: (step: PlayableStep) => void
  /** A step failed that no run goes on after. The run has ended already. */
  readonly onStepError?: (step: PlayableStep, result: unknown) => void
  readonly onPause?: (kind: PauseKind, milliseconds: number, step: PlayableStep) => void
  readonly onResume?: (kind: 'manual', pausedMs: number, step: PlayableStep) => void
  readonly onFinish?: (end: { readonly completed: boolean }) => void
}

export type PauseKind = 'delay' | 'wait' | 'manual'
