/** Window widths from which a layout changes. Style sheets repeat them in their media queries. */
export const BREAKPOINTS = { mobile: 0, tablet: 768, desktop: 1024, wide: 1440 } as const;
export const MAX_CONTENT_WIDTH = 1200;
export const KIT_WIDE_BREAKPOINT = BREAKPOINTS.tablet;
export const KIT_MASTER_PANE_WIDTH = 320;

export type DeviceType = 'mobile' | 'tablet' | 'desktop';

/** A window that is not laid out yet reports 0, and counts as a desktop. */
export const getWindowWidth = (): number => (globalThis.innerWidth > 0 ? globalThis.innerWidth : MAX_CONTENT_WIDTH);

export function getDeviceType(width = getWindowWidth()): DeviceType {
  if (width < BREAKPOINTS.tablet) return 'mobile';
  return width < BREAKPOINTS.desktop ? 'tablet' : 'desktop';
}
