// Releases that need an installer, and the way to it.
import { attempt } from '#lib/attempt.ts';
import { firstText, type JsonRecord } from '#lib/values.ts';
import { APP_CONFIG } from '#platform/app-config.ts';
import { getNativePlatform } from '#platform/native.ts';
import { signOutBeforeAppUpdate } from '#services/auth/session/shutdown.ts';
import {
  fetchManifestEntry,
  getApiApkDownloadUrl,
  getDownloadPageUrl,
  getUpdateChannel,
  getVersionInfo,
  TAG,
} from './channel.ts';
import { type AppReleasePolicy, isNewerVersion, parseVersionNumeric } from './release-policy.ts';

export interface ReinstallCheck {
  reinstallRequired: boolean;
  currentVersion: string;
  currentRuntimeVersion: string;
  latestRuntimeVersion: string;
  latestVersion: string;
  releaseNotes: string;
  downloadUrl: string;
  reason?: string;
  /** Both come from the release policy, where it was asked too. */
  forceUpdate?: boolean;
  policyDriven?: boolean;
}

/**
 * The first rule that holds gives the reason, and undefined means that no reinstall is needed.
 * Fields missing from the entry are read as version 0, which is newer than nothing, so an empty
 * entry asks for nothing.
 */
function reasonToReinstall(entry: JsonRecord, version: string, runtimeVersion: string): string | undefined {
  const hasNewRuntime = isNewerVersion(firstText(entry.runtimeVersion), runtimeVersion);
  const minimum = firstText(entry.minSupportedVersion);
  // The entry's flag is not enough alone: the runtime must be newer too. A flagged entry with
  // runtime 1.31.6 leaves an app on 1.31.6 alone.
  if (entry.requiresReinstall && hasNewRuntime) return 'Published build requires reinstall';
  if (isNewerVersion(minimum, version)) return `Version ${version} is below minimum supported ${minimum}`;
  return hasNewRuntime ? 'Runtime version changed - native update required' : undefined;
}

/** The check with what the release policy says laid over it. */
export const withPolicy = (check: ReinstallCheck, policy: AppReleasePolicy | null | undefined): ReinstallCheck => ({
  ...check,
  reinstallRequired: check.reinstallRequired || policy?.updateAvailable === true,
  policyDriven: check.policyDriven || policy?.updateAvailable === true,
  forceUpdate: check.forceUpdate || policy?.forceUpdate === true,
  // The policy names the running version when it has nothing newer, which must not hide the manifest's.
  latestVersion: policy?.updateAvailable ? policy.latestVersion : check.latestVersion,
  releaseNotes: policy?.releaseNotes ?? check.releaseNotes,
});

/** A version that can't be read never counts as the latest. */
export function isAlreadyLatest(check: ReinstallCheck): boolean {
  const current = check.currentVersion || check.currentRuntimeVersion;
  // With no latest version named, the running one is compared with itself and counts as the
  // latest, provided it can be read. An empty text gives 0 and fails `latest > 0`.
  const latest = parseVersionNumeric(check.latestVersion || current);
  return !check.forceUpdate && latest > 0 && parseVersionNumeric(current) >= latest;
}

/**
 * Looks at the entry for the app's own channel. Whatever that entry leaves out is filled from the
 * running app, so latest equals current when nothing is published.
 */
export async function checkForReinstall(): Promise<ReinstallCheck> {
  const { version, runtimeVersion, channel } = getVersionInfo();
  const { key, entry } = await fetchManifestEntry(channel);
  if (!entry.version) console.info(`${TAG} No exact-channel manifest entry for ${key}; skipping cross-tier fallback`);
  const reason = reasonToReinstall(entry, version, runtimeVersion);
  if (reason) console.info(`${TAG} Reinstall required:`, reason);
  return {
    reinstallRequired: reason !== undefined,
    currentVersion: version,
    currentRuntimeVersion: runtimeVersion,
    latestRuntimeVersion: firstText(entry.runtimeVersion) ?? runtimeVersion,
    latestVersion: firstText(entry.version) ?? version,
    releaseNotes: firstText(entry.releaseNotes) ?? '',
    downloadUrl: getApiApkDownloadUrl(),
    reason,
  };
}

/**
 * The store is the default, so a browser, which has no platform object, counts as a store install
 * here too.
 */
export const getInstallSource = (): string => getNativePlatform()?.installSource ?? 'play-store';

export const shouldUseStoreUpdates = (): boolean => getInstallSource() === 'play-store';

/**
 * A `deepLink` is given for store installs only; others get the download page as `webUrl`.
 */
export function getStoreUpdateUrl(): { deepLink?: string; webUrl: string } {
  if (!shouldUseStoreUpdates()) return { webUrl: getDownloadPageUrl() };
  // Used when the platform does not name its own application id. Outside production the id gets
  // the ".staging" ending.
  const ownId = getUpdateChannel() === 'production' ? APP_CONFIG.appId : `${APP_CONFIG.appId}.staging`;
  const id = encodeURIComponent(getNativePlatform()?.applicationId ?? ownId);
  return { deepLink: `market://details?id=${id}`, webUrl: `https://play.google.com/store/apps/details?id=${id}` };
}

const canOpen = async (url: string) => (await getNativePlatform()?.canOpenUrl(url)) ?? url.startsWith('http');

export async function openAddress(url: string): Promise<void> {
  const native = getNativePlatform();
  // In a browser, the new tab gets neither a handle on this window nor a referrer.
  if (native) await native.openUrl(url);
  else window.open(url, '_blank', 'noopener,noreferrer');
}

export const getReinstallPageUrl = (): string => `${getDownloadPageUrl()}?reinstall=true`;

/**
 * True means that an address was handed over, not that anything was installed. The sign-out stands
 * outside `attempt`, so its failure rejects the call and no page is opened.
 */
export async function openStoreUpdatePage(): Promise<boolean> {
  await signOutBeforeAppUpdate();
  const { deepLink, webUrl } = getStoreUpdateUrl();
  const opened = await attempt(`${TAG} Could not open the store page:`, async () => {
    // The deep link is tried only where it can be opened; otherwise the web page takes its place.
    await openAddress(deepLink && (await canOpen(deepLink)) ? deepLink : webUrl);
    return true;
  });
  // An opening that failed does not yield true, so the caller gets a plain false.
  return opened === true;
}

/**
 * Gives no result: an address that cannot be opened is only logged, and by then the user is
 * already signed out.
 */
export async function openDownloadPage(reinstall = false): Promise<void> {
  await signOutBeforeAppUpdate();
  const url = reinstall ? getReinstallPageUrl() : getDownloadPageUrl();
  await attempt(`${TAG} Could not open the download page:`, async () =>
    (await canOpen(url)) ? openAddress(url) : console.warn(`${TAG} Cannot open URL:`, url),
  );
}
