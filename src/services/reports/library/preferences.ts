// A user's favourite and recently opened reports of a business, on this device.
import { nowIso } from '#lib/time.ts';
import { asRecord, asRecords } from '#lib/values.ts';

/**
 * Both lists run newest first, and the functions below depend on that order when they cut or
 * prepend.
 */
export interface LibraryPrefs {
  favorites: string[];
  recent: { id: string; opened_at: string }[];
}

const RECENT_LIMIT = 8;

export const MERCHANT_REPORT_LIBRARY_PREFS_PREFIX = 'merchant-report-library-v1';

export const merchantReportLibraryPrefsKey = (merchantId: string, userId: string): string =>
  [MERCHANT_REPORT_LIBRARY_PREFS_PREFIX, merchantId, userId].join(':');

/**
 * Expects the newest entry first. Of entries with the same id the first stays, so a report opened
 * again moves to the front. Repeats go before the cut and so use up none of the 8 places.
 */
const newest = (recent: LibraryPrefs['recent']) =>
  recent.filter(({ id }, index) => recent.findIndex((other) => other.id === id) === index).slice(0, RECENT_LIMIT);

/**
 * Bad entries are dropped one by one: a favourite must be a non-empty string, and a recent entry
 * needs both of its fields as strings.
 */
export function parseMerchantReportLibraryPrefs(text: string | null | undefined): LibraryPrefs {
  const { favorites, recent } = asRecord(text);
  return {
    favorites: [...new Set(Array.isArray(favorites) ? favorites.filter((id) => id && typeof id === 'string') : [])],
    recent: newest(
      asRecords(recent).flatMap(({ id, opened_at }) =>
        typeof id === 'string' && typeof opened_at === 'string' ? { id, opened_at } : [],
      ),
    ),
  };
}

/**
 * A new favourite goes to the front, and a second call takes it out again.
 */
export const toggleFavoriteReport = ({ favorites, recent }: LibraryPrefs, reportId: string): LibraryPrefs => ({
  favorites: favorites.includes(reportId) ? favorites.filter((id) => id !== reportId) : [reportId, ...favorites],
  recent,
});

export const recordRecentReport = (prefs: LibraryPrefs, id: string, openedAt = nowIso()): LibraryPrefs => ({
  ...prefs,
  recent: newest([{ id, opened_at: openedAt }, ...prefs.recent]),
});
