// How the screens that take money shrink, so that a small window shows the amount and the buttons without scrolling.
import { useSyncExternalStore } from 'react';

const COMPACT_PAYMENT_MAX_HEIGHT = 700;
const COMPACT_PAYMENT_MAX_WIDTH = 360;
const PAYMENT_TABLET_MIN_WIDTH = 768;

export const isCompactPaymentScreen = (width: number, height: number): boolean =>
  height < COMPACT_PAYMENT_MAX_HEIGHT || width < COMPACT_PAYMENT_MAX_WIDTH;

function onResize(listener: () => void): () => void {
  window.addEventListener('resize', listener);
  return () => window.removeEventListener('resize', listener);
}

/** The sizes that follow from these two are in the style sheets. */
export const useCompactPaymentScreen = () => ({
  compact: useSyncExternalStore(onResize, () => isCompactPaymentScreen(innerWidth, innerHeight)),
  isTablet: useSyncExternalStore(onResize, () => innerWidth >= PAYMENT_TABLET_MIN_WIDTH),
});
