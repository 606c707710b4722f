/*
 * Keeps the favourite and recent reports of one user in one business in the device's key-value
 * storage. Both changes go through save, which reads storage afresh, applies the change, shows the
 * result and writes it back.
 */
import { useMemo, useState } from 'react';
import { attemptSync } from '#lib/attempt.ts';
import { keyValueStorage } from '#platform/storage.ts';
import {
  type LibraryPrefs,
  merchantReportLibraryPrefsKey,
  parseMerchantReportLibraryPrefs,
  recordRecentReport,
  toggleFavoriteReport,
} from '#services/reports/library/preferences.ts';

const read = (key: string | null) =>
  parseMerchantReportLibraryPrefs(
    key && attemptSync('[report-library] reading preferences', () => keyValueStorage.getItem(key)),
  );

export function useMerchantReportLibraryPrefs(merchantId: string | null, userId: string | undefined) {
  const key = merchantId && userId ? merchantReportLibraryPrefsKey(merchantId, userId) : null;
  const stored = useMemo(() => read(key), [key]);
  const [changed, setChanged] = useState<{ key: string; prefs: LibraryPrefs }>();
  // Edits carry the key they were made under, so after a switch of user or business they no longer
  // match and the stored ones show.
  const prefs = changed?.key === key ? changed.prefs : stored;

  /** Another tab may have saved since this one read. */
  function save(change: (latest: LibraryPrefs) => LibraryPrefs) {
    if (!key) return;
    const next = change(read(key));
    setChanged({ key, prefs: next });
    attemptSync('[report-library] saving preferences', () => keyValueStorage.setJson(key, next));
  }

  return {
    ...prefs,
    ready: key !== null,
    toggleFavorite: (reportId: string) =>
      save((latest) => {
        // If another tab has already starred the report that this one shows unstarred, a toggle
        // would remove the star. The latest state is then kept, which is what the press asked for.
        const isAsShown = latest.favorites.includes(reportId) === prefs.favorites.includes(reportId);
        return isAsShown ? toggleFavoriteReport(latest, reportId) : latest;
      }),
    markRecent: (reportId: string) => save((latest) => recordRecentReport(latest, reportId)),
  };
}
