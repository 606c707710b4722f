/*
 * Lets components follow the window's width and media queries. Each hook pairs a subscription with
 * a snapshot, and React redraws only if the snapshot has changed.
 */
import { useCallback, useSyncExternalStore } from 'react';
import { type DeviceType, getDeviceType, getWindowWidth } from '../theme/breakpoints.ts';

export function onResize(listener: () => void) {
  window.addEventListener('resize', listener);
  return () => window.removeEventListener('resize', listener);
}

function useMediaQuery(query: string): boolean {
  // Kept for as long as the query is the same; a new function on each render would make React
  // subscribe anew each time.
  const subscribe = useCallback(
    (listener: () => void) => {
      const media = matchMedia(query);
      media.addEventListener('change', listener);
      return () => media.removeEventListener('change', listener);
    },
    [query],
  );
  return useSyncExternalStore(subscribe, () => matchMedia(query).matches);
}

export const usePrefersReducedMotion = (): boolean => useMediaQuery('(prefers-reduced-motion: reduce)');

/**
 * The snapshot is the answer and not the width: with 600 asked for, going from 700 to 650 redraws
 * nothing.
 */
export const useMinWidth = (width: number): boolean => useSyncExternalStore(onResize, () => getWindowWidth() >= width);

const describe = (deviceType: DeviceType, columns: number, gridGap: number) => ({
  deviceType,
  isMobile: deviceType === 'mobile',
  isTablet: deviceType === 'tablet',
  isDesktop: deviceType === 'desktop',
  columns,
  gridGap,
});

/**
 * Made once, so the same device type gives the same object.
 */
const DEVICES = {
  mobile: describe('mobile', 2, 8),
  tablet: describe('tablet', 3, 12),
  desktop: describe('desktop', 4, 16),
};

/** Redraws only when the window crosses a breakpoint. */
export const useResponsive = () => DEVICES[useSyncExternalStore(onResize, getDeviceType)];
