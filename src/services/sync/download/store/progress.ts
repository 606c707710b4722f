/*
 * Turns the events of a download into progress records that carry a stage and a text ready to
 * show. The caller passes one emit function and gets back a set of reporters, which keep no state
 * between calls. Two of them add a number beside the text: the bytes received while fetching, and
 * the saved share while importing.
 */
import { numberText } from '#lib/quantity.ts';
import type { ImportStep } from '../import/import-run.ts';

export const DOWNLOAD_STAGE_LABELS = {
  checking: 'Checking for recent data…',
  presync: 'Sending local changes…',
  context: 'Preparing download…',
  fetching: 'Fetching store snapshot…',
  processing: 'Processing data…',
  importing: 'Saving to local database…',
  finalizing: 'Almost there…',
  completed: 'Done!',
} as const;

export type DownloadStage = keyof typeof DOWNLOAD_STAGE_LABELS;

export interface DownloadProgress {
  stage: DownloadStage;
  message: string;
  /** While fetching: how much has arrived. The whole size is not known beforehand. */
  bytes?: number;
  /** While importing: the share of all rows that is saved, from 0 to 1. */
  fraction?: number;
}

/**
 * Kilobytes are rounded up, so 1,200 bytes show as "2 kB" and a small download never reads as 0
 * once something has arrived. From 1,000,000 on it is megabytes with one decimal: 2,340,000 gives
 * "2.3 MB".
 */
const formatSize = (bytes: number) => (bytes < 1e6 ? `${Math.ceil(bytes / 1e3)} kB` : `${(bytes / 1e6).toFixed(1)} MB`);

export function reportProgressTo(emit: (progress: DownloadProgress) => void) {
  return {
    stage: (stage: DownloadStage) => emit({ stage, message: DOWNLOAD_STAGE_LABELS[stage] }),
    bytes: (bytes: number) =>
      emit({ stage: 'fetching', message: `${DOWNLOAD_STAGE_LABELS.fetching} ${formatSize(bytes)}`, bytes }),
    retry: () => emit({ stage: 'fetching', message: 'The connection dropped. Trying again…' }),
    rows: ({ subject, saved, total, fraction }: ImportStep) =>
      emit({
        stage: 'importing',
        message: `Saving ${subject}… ${numberText(saved)} of ${numberText(total)}`,
        fraction,
      }),
  };
}
