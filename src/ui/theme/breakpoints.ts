/** Window widths from which a layout changes. Style sheets repeat them in their media queries. */
export const BREAKPOINTS = { mobile: 0, tablet: 768, desktop: 1024, wide: 1440 } as const;
export const MAX_CONTENT_WIDTH = 1200;
/** @public */
export const SIGNUP_CARD_MAX_WIDTH = 672;
export const KIT_WIDE_BREAKPOINT = BREAKPOINTS.tablet;
export const KIT_MASTER_PANE_WIDTH = 320;

export type DeviceType = 'mobile' | 'tablet' | 'desktop';

const GRID_GAP = 16;
const PAGE_PADDING = { mobile: 16, tablet: 24, desktop: 32 };
const CONTENT_CAP = { mobile: Infinity, tablet: 900, desktop: MAX_CONTENT_WIDTH };

/** A window that is not laid out yet reports 0, and counts as a desktop. */
export const getWindowWidth = (): number => (globalThis.innerWidth > 0 ? globalThis.innerWidth : MAX_CONTENT_WIDTH);

export function getDeviceType(width = getWindowWidth()): DeviceType {
  if (width < BREAKPOINTS.tablet) return 'mobile';
  return width < BREAKPOINTS.desktop ? 'tablet' : 'desktop';
}

export const getResponsivePadding = (width = getWindowWidth()): number => PAGE_PADDING[getDeviceType(width)];

/** @public */
export const getMaxContentWidth = (width = getWindowWidth()): number =>
  Math.min(width, CONTENT_CAP[getDeviceType(width)]);

/** @public */
export function getGridColumns(minItemWidth = 150, width = getWindowWidth()): number {
  const available = width - 2 * getResponsivePadding(width);
  return Math.max(1, Math.floor((available + GRID_GAP) / (minItemWidth + GRID_GAP)));
}
