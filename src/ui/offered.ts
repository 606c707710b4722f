// Offered to callers to come: layouts that are worked out in code, and chart colours.
import { useSyncExternalStore } from 'react';
import { clamp } from '#lib/values.ts';
import { channelsOf } from './charts/colors.ts';
import { onResize, useResponsive } from './hooks/use-responsive.ts';
import { BREAKPOINTS, type DeviceType, getDeviceType, getWindowWidth, MAX_CONTENT_WIDTH } from './theme/breakpoints.ts';

/**
 * A factor below 1 darkens and one above 1 lightens, until a channel stops at 255. At 0.72 a
 * channel of 200 becomes 144, written "90"; the padding keeps a small one such as 5 at two digits,
 * "05". A colour that yields no channels comes back unchanged.
 */
export function shadeHex(color: string, factor: number): string {
  const channels = channelsOf(color)?.map((channel) => clamp(Math.round(channel * factor), 0, 255));
  return channels ? `#${channels.map((channel) => channel.toString(16).padStart(2, '0')).join('')}` : color;
}

export const accentGradient = (color: string): [string, string] => [color, shadeHex(color, 0.72)];

/** Redraws with every pixel of a resize: prefer `useResponsive` or `useMinWidth`. */
const useWindowWidth = (): number => useSyncExternalStore(onResize, getWindowWidth);

/**
 * A missing `desktop` falls back to `mobile`, not to `tablet`.
 */
export function useResponsiveValue<T>(values: { mobile: T; tablet?: T; desktop?: T }): T {
  return values[useResponsive().deviceType] ?? values.mobile;
}

export function useResponsiveColumns(overrides: Partial<Record<DeviceType, number>> = {}): number {
  const { deviceType, columns } = useResponsive();
  return overrides[deviceType] ?? columns;
}

export const useMaxContentWidth = (): number => Math.min(useWindowWidth(), BREAKPOINTS.wide);

export const MASTER_DETAIL_NARROW_MAX = 420;

export const SIGNUP_CARD_MAX_WIDTH = 672;

const GRID_GAP = 16;

const PAGE_PADDING = { mobile: 16, tablet: 24, desktop: 32 };

const CONTENT_CAP = { mobile: Infinity, tablet: 900, desktop: MAX_CONTENT_WIDTH };

/**
 * Reads the window at the call and follows no resize, unlike `useMaxContentWidth`. The infinite
 * cap leaves a mobile width as it is.
 */
export const getMaxContentWidth = (width = getWindowWidth()): number =>
  Math.min(width, CONTENT_CAP[getDeviceType(width)]);

export const getResponsivePadding = (width = getWindowWidth()): number => PAGE_PADDING[getDeviceType(width)];

/**
 * The last column has no gap after it, so one gap is added to the free width before dividing. With
 * a width of 400 and a padding of 16, 368 are free: 384 / 166 gives 2 columns. Even a width too
 * small for one item gives 1.
 */
export function getGridColumns(minItemWidth = 150, width = getWindowWidth()): number {
  const available = width - 2 * getResponsivePadding(width);
  return Math.max(1, Math.floor((available + GRID_GAP) / (minItemWidth + GRID_GAP)));
}

export { getDomainGradient } from './charts/colors.ts';
export { getTypeScale } from './theme/text-size.ts';
