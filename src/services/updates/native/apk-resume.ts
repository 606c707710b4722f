// When a download may go on where it stopped, and from which address.
import { attempt } from '#lib/attempt.ts';
import { isRecord } from '#lib/values.ts';
import { BUILD_SETTINGS } from '#platform/deployment.ts';
import type { SavedDownload } from '#platform/native.ts';

const PROBE_TIMEOUT_MS = 8000;

/**
 * A null targetVersion means the version is not known, and such a download matches a note of any
 * version.
 */
export interface ApkIdentity {
  channel: string;
  filePath: string;
  targetVersion: string | null;
}

export interface ApkResumeSnapshot extends SavedDownload {
  channel: string;
  targetVersion: string | null;
  updatedAt: string;
}

/**
 * Blank text and values that are not text become null, and ' 9.0.0 ' becomes '9.0.0', so stray
 * spaces cannot make two equal versions differ.
 */
export const normaliseVersion = (version: unknown): string | null =>
  (typeof version === 'string' && version.trim()) || null;

/**
 * Resume data is a byte count written as text: 1000.7 gives '1000'. Zero, negative numbers and NaN
 * give undefined, which means there is nothing to go on from.
 */
export const bytesToResumeData = (bytes: number): string | undefined =>
  Number.isFinite(bytes) && bytes >= 1 ? String(Math.trunc(bytes)) : undefined;

/**
 * A stored '1234' or 1234 is taken as it is. Text that is not all digits, a missing value or a
 * count of 0 falls back to fallbackBytes, for which shouldReusePartialApk passes the file size.
 */
export function readResumeData(stored: unknown, fallbackBytes = 0): string | undefined {
  const isCount = typeof stored === 'number' || (typeof stored === 'string' && /^\d+$/.test(stored.trim()));
  return bytesToResumeData(isCount ? Number(stored) : 0) ?? bytesToResumeData(fallbackBytes);
}

/**
 * Only these three fields are checked. The version and time are put right in loadResumeSnapshot,
 * and the resume data in readResumeData.
 */
export const isStoredApkResumeSnapshot = (value: unknown): value is ApkResumeSnapshot =>
  isRecord(value) && [value.url, value.fileUri, value.channel].every((field) => typeof field === 'string');

export function sameApkResumeIdentity(snapshot: ApkResumeSnapshot, download: ApkIdentity): boolean {
  const [saved, wanted] = [snapshot.targetVersion, download.targetVersion].map(normaliseVersion);
  // Versions disagree only when both are known: a saved 9.0.0 rejects a wanted 9.1.0 but accepts
  // null.
  const versionsAgree = !saved || !wanted || saved === wanted;
  return snapshot.channel === download.channel && snapshot.fileUri === download.filePath && versionsAgree;
}

export function shouldReusePartialApk(
  snapshot: ApkResumeSnapshot | null,
  exists: boolean,
  size: number,
  download: ApkIdentity,
): { reuse: boolean; resumeData?: string } {
  if (!exists || size <= 0 || !snapshot || !sameApkResumeIdentity(snapshot, download)) return { reuse: false };
  const resumeData = readResumeData(snapshot.resumeData, size);
  return { reuse: resumeData !== undefined, resumeData };
}

/**
 * Goes by words in the message, in upper or lower case. Null and undefined become empty text and
 * do not match.
 */
export const isTransientDownloadInterruption = (error: unknown): boolean =>
  /cancel|abort|socket|network|timed out|timeout|closed|connection|interrupt|paus|unavailable/i.test(
    error instanceof Error ? error.message : String(error ?? ''),
  );

/**
 * The coordinator uses this to choose between telling the user to try again and opening the
 * download page. Rewording an update error can therefore change which of the two happens.
 */
export const isResumableUpdateError = (text: string | null | undefined): boolean =>
  /already in progress|cancelled|interrupt|paused|no file returned|incomplete|corrupt/i.test(text ?? '');

function isDirectLink(url: string): boolean {
  // An empty build setting must match nothing, since every text includes the empty one.
  const has = (part: string) => part !== '' && url.toLowerCase().includes(part.toLowerCase());
  // A release page is ruled out first, because its address can also contain '/releases/', which
  // the last line accepts as direct.
  const isReleasePage =
    (has(BUILD_SETTINGS.codeHost) && has('/releases') && !has('/download/')) || has('/download.html');
  return !isReleasePage && (has('.apk') || has(BUILD_SETTINGS.objectStoreUrl) || has('/releases/'));
}

/**
 * The second probe asks for the first byte only and gets its turn when HEAD fails or does not end
 * at a direct link.
 */
const PROBES: RequestInit[] = [{ method: 'HEAD' }, { headers: { Range: 'bytes=0-0' } }];

/** Where a link redirects to, if that is the package itself; else the link. */
export async function resolveDirectApkUrl(url: string, timeoutMs = PROBE_TIMEOUT_MS): Promise<string> {
  for (const probe of PROBES) {
    const finalUrl = await attempt('[ApkUpdateService] Could not probe the link', async () => {
      const response = await fetch(url, { ...probe, redirect: 'follow', signal: AbortSignal.timeout(timeoutMs) });
      // A server that ignores the range would send the whole package.
      await response.body?.cancel();
      // An empty response address falls back to the link that was asked for.
      return response.url || url;
    });
    if (finalUrl && isDirectLink(finalUrl)) return finalUrl;
  }
  return url;
}
