// Which release is current, which is the oldest that may run, and whether an update is compulsory.
import { withTimeoutOr } from '#lib/async.ts';
import { firstText, isRecord, type JsonRecord } from '#lib/values.ts';
import { API_BASE_URL } from '#platform/api-base-url.ts';
import { APP_VERSION } from '#platform/version.ts';
import { apiFetch } from '#services/cloud/transport.ts';

export const POLICY_TIMEOUT_MS = 40_000;

export interface AppReleasePolicy {
  currentVersion: string;
  latestVersion: string;
  minSupportedVersion: string;
  belowMinimum: boolean;
  updateAvailable: boolean;
  forceUpdate: boolean;
  releaseNotes?: string;
  buildDate?: string;
  metadata?: JsonRecord;
}

/** 1.31.6 gives 1031006. The only scale on which two versions are compared. */
export function parseVersionNumeric(version: string | null | undefined): number {
  // Null and undefined become an empty text, which ends as 0.
  const pieces = String(version ?? '').split('.');
  // `parseInt` reads leading digits, so "6-beta" counts as 6, and a piece without any counts as 0.
  // Pieces after the third are ignored.
  const [major = 0, minor = 0, patch = 0] = pieces.map((piece) => Number.parseInt(piece, 10) || 0);
  // Minor and patch have room up to 999; a patch of 1000 would equal the next minor.
  return major * 1_000_000 + minor * 1000 + patch;
}

export const isNewerVersion = (version: string | null | undefined, than: string): boolean =>
  parseVersionNumeric(version) > parseVersionNumeric(than);

const textOrNone = (value: unknown) => (typeof value === 'string' ? value : undefined);

export function evaluateAppReleasePolicy(currentVersion: string, answer: JsonRecord): AppReleasePolicy {
  // An answer that names no version leaves the running one as the latest, so the app is not
  // behind.
  const latestVersion = firstText(answer.version, answer.appVersion) ?? currentVersion.trim();
  const minSupportedVersion = firstText(answer.minSupportedVersion) ?? '0.0.0';
  // 1.29.9 with a minimum of 1.30.0 compares 1029009 with 1030000. That alone makes an update
  // available and compulsory, even if the answer names no newer version.
  const belowMinimum = isNewerVersion(minSupportedVersion, currentVersion);
  // The cloud's `forceUpdate` counts only together with this: an app already on the latest version
  // is not forced.
  const isBehind = isNewerVersion(latestVersion, currentVersion);
  return {
    currentVersion,
    latestVersion,
    minSupportedVersion,
    belowMinimum,
    updateAvailable: isBehind || belowMinimum,
    forceUpdate: belowMinimum || (Boolean(answer.forceUpdate) && isBehind),
    releaseNotes: textOrNone(answer.releaseNotes),
    buildDate: textOrNone(answer.buildDate),
    metadata: isRecord(answer.metadata) ? answer.metadata : undefined,
  };
}

/** Needs no sign-in. Null when there is no usable answer; never throws. */
export async function fetchAppReleasePolicy(version = APP_VERSION): Promise<AppReleasePolicy | null> {
  try {
    const response = await apiFetch(`${API_BASE_URL}/version?clientVersion=${encodeURIComponent(version)}`, {
      method: 'GET',
      headers: { Accept: 'application/json', 'Cache-Control': 'no-cache', 'x-app-version': version },
    });
    // A web page served with status 200 is no answer either, hence the look at the content type.
    const isJson = response.ok && response.headers.get('content-type')?.includes('application/json');
    const answer: unknown = isJson ? await response.json() : null;
    return isRecord(answer) ? evaluateAppReleasePolicy(version, answer) : null;
  } catch (error) {
    console.info('[AppUpdate] No release policy:', error);
    return null;
  }
}

export async function fetchAppReleasePolicyInTime(version: string): Promise<AppReleasePolicy | null> {
  // Undefined marks the timeout and null an answer that was no use, so the warning is logged for
  // the first alone. Callers get null for both.
  const policy = await withTimeoutOr(fetchAppReleasePolicy(version), POLICY_TIMEOUT_MS, undefined);
  if (policy === undefined) console.warn('[AppUpdate] Policy fetch timed out after 40s');
  return policy ?? null;
}
