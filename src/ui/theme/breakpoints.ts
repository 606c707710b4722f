/** Window widths from which a layout changes. Style sheets repeat them in their media queries. */
export const BREAKPOINTS = { mobile: 0, tablet: 768, desktop: 1024, wide: 1440 } as const;
export const MAX_CONTENT_WIDTH = 1200;
export const KIT_WIDE_BREAKPOINT = BREAKPOINTS.tablet;
export const KIT_MASTER_PANE_WIDTH = 320;

export type DeviceType = 'mobile' | 'tablet' | 'desktop';

const PHONE_WIDTH = 480;
let widest = Number.POSITIVE_INFINITY;

/** The width that counts for a layout. A window that is not laid out yet reports 0, and counts as a desktop. */
export const getWindowWidth = (): number =>
  Math.min(globalThis.innerWidth > 0 ? globalThis.innerWidth : MAX_CONTENT_WIDTH, widest);

/** Lays the pages out as on a phone, however wide the window is. */
export function setPhoneLayout(on: boolean): void {
  widest = on ? PHONE_WIDTH : Number.POSITIVE_INFINITY;
  dispatchEvent(new Event('resize'));
}

export function getDeviceType(width = getWindowWidth()): DeviceType {
  if (width < BREAKPOINTS.tablet) return 'mobile';
  return width < BREAKPOINTS.desktop ? 'tablet' : 'desktop';
}
