/**
 * Carries the steps of a scan to a caller's display: the scan calls a Progress function with an
 * event and optional details, and shielded wraps the caller's own so that it may be absent or
 * throw.
 */
export type ProgressEvent =
  'permission-check' | 'retry-guidance' | 'photo-start' | 'photo-done' | 'ocr-start' | 'ocr-pass' | 'ocr-done'

export interface ProgressDetails {
  phase?: 'requesting'
  attempt?: number
  guidance?: string
  source?: 'camera' | 'gallery'
  passNum?: number
  totalPasses?: number
  label?: string
  rotation?: number
  variant?: string
  ok?: boolean
  lines?: number
}

export type Progress = (event: ProgressEvent, details?: ProgressDetails) => void

/** A caller's faulty display must not end the scan. */
export const shielded =
  (onProgress: Progress | undefined): Progress =>
  (event, details) => {
    try {
      onProgress?.(event, details)
    } catch {
      // Nothing to mend here.
    }
  }
