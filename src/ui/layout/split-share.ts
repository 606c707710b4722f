import { clamp } from '#lib/values.ts';

export const PATTERN_B_SPLIT_MIN = 768;
export const PATTERN_B_MASTER_WIDTH = 320;
export const DEFAULT_SPLIT_MIN = 1024;
export const DEFAULT_MASTER_SHARE = 0.5;
export const SPLIT_PANE_MIN_WIDTH = 240;
export const SPLIT_RESIZE_HIT_WIDTH = 16;
export const MASTER_DETAIL_SPLIT_STORAGE_KEY = 'pos:master-detail-share';

export const isValidShare = (share: number | undefined): share is number =>
  share !== undefined && share > 0 && share < 1;

/** What is left for the two panes beside the divider. */
export const usableWidth = (splitWidth: number): number => Math.max(1, splitWidth - SPLIT_RESIZE_HIT_WIDTH);

export function clampMasterShare(share: number, splitWidth: number, minPaneWidth = SPLIT_PANE_MIN_WIDTH): number {
  if (!(splitWidth > 0) || !Number.isFinite(share)) return DEFAULT_MASTER_SHARE;
  const low = Math.min(0.45, minPaneWidth / usableWidth(splitWidth));
  return clamp(share, low, 1 - low);
}

export interface FixedSplit {
  masterFixedWidth?: number;
  /** The starting share of a resizable split, else its fixed one. */
  masterShare?: number;
  detailMaxWidth?: number;
}

export const shareColumns = (share: number, between = ''): string =>
  `minmax(0, ${share}fr) ${between} minmax(0, ${1 - share}fr)`;

/** Grid columns of a split without a divider. */
export function fixedColumns({ masterFixedWidth, masterShare, detailMaxWidth }: FixedSplit): string {
  // More where there is room for it, so that rows need not cut their text.
  if (masterFixedWidth) return `clamp(${masterFixedWidth}px, 32%, 420px) minmax(0, 1fr)`;
  if (isValidShare(masterShare)) return shareColumns(masterShare);
  if (detailMaxWidth) return `minmax(0, 1fr) min(${detailMaxWidth}px, max(280px, 100% - 440px))`;
  return 'clamp(440px, 46%, 640px) minmax(0, 1fr)';
}
