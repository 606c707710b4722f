/*
 * Words a store time for display, or "Never" without one.
 */
import { formatStoreDateTime, type StoreTimestamp } from '#lib/calendar/index.ts';

export const timeText = (time: StoreTimestamp): string => (time ? formatStoreDateTime(time) : 'Never');
