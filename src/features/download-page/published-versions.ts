// What is published, from three sources. A later one only fills what the earlier ones left blank.
import { attempt } from '#lib/attempt.ts';
import { nowMs } from '#lib/time.ts';
import { asRecord, firstText, isRecord, type JsonRecord } from '#lib/values.ts';
import { BUILD_SETTINGS } from '#platform/deployment.ts';

const ANDROID_DOWNLOAD = '/api/downloads/android';
const R2_DOWNLOADS_JSON = `${BUILD_SETTINGS.objectStoreUrl || '/api'}/releases/downloads.json`;
/** A source that hangs must not keep the links from showing. */
const PATIENCE_MS = 10_000;

export type Channel = 'production' | 'preview';

export interface ChannelRelease {
  /** As it is shown; empty when nobody knows it. */
  version: string;
  /** A path on this site. */
  apkUrl: string;
  releaseNotes: string;
  requiresReinstall: boolean;
}

export interface PublishedVersions {
  versionsData: Record<Channel, ChannelRelease>;
  desktopHostVersions: { windows: string; mac: string; linux: string };
  /** The addresses of these packages that have nothing behind them. */
  missing: string[];
}

export const installerUrl = (os: string): string => `/api/downloads/desktop-host?os=${os}`;

export const INSTALLERS = [
  { app: 'windows', os: 'win', name: 'Windows installer' },
  { app: 'mac', os: 'mac', name: 'macOS installer' },
  { app: 'linux', os: 'linux', name: 'Linux AppImage' },
] as const;

async function isMissing(url: string): Promise<boolean> {
  const init = { method: 'HEAD', redirect: 'manual', signal: AbortSignal.timeout(PATIENCE_MS) } as const;
  const answer = await attempt(`[download] No look at ${url}`, () => fetch(url, init));
  return answer?.status === 404;
}

/** "v01.25.00" gives "1.25.0"; a placeholder or anything else that is no version gives "". */
function displayVersion(value: unknown): string {
  const text = String(value ?? '')
    .replace(/^v/i, '')
    .trim();
  const isUsable = /^\d+(\.\d+){0,2}$/.test(text) && text !== '0.0.0' && text !== '00.00.00';
  return isUsable ? text.split('.').map(Number).join('.') : '';
}

/** A browser reads "//host" and "/\host" as another site, also with a tab or a line break between the two. */
const isOwnPath = (url: string) => /^\/(?![\s/\\])/.test(url);

async function read(url: string, warning: string): Promise<JsonRecord | undefined> {
  return attempt(`[download] ${warning}`, async () => {
    const init = { headers: { 'Cache-Control': 'no-cache' }, signal: AbortSignal.timeout(PATIENCE_MS) };
    const response = await fetch(`${url}?t=${nowMs()}`, init);
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    return asRecord(await response.json());
  });
}

const appVersion = (release: JsonRecord, app: string) => asRecord(asRecord(release.apps)[app]).version;

function releaseOf(entry: JsonRecord, policy: JsonRecord, listed: JsonRecord): ChannelRelease {
  const apkUrl = String(entry.apkUrl ?? '');
  const version =
    displayVersion(entry.version) ||
    displayVersion(policy.version || policy.appVersion) ||
    displayVersion(appVersion(listed, 'android') || listed.version);
  return {
    version,
    apkUrl: version && isOwnPath(apkUrl) ? apkUrl : ANDROID_DOWNLOAD,
    releaseNotes: (version && firstText(entry.releaseNotes, policy.releaseNotes)) || '',
    requiresReinstall: Boolean(version && entry.requiresReinstall),
  };
}

export async function loadPublishedVersions(): Promise<PublishedVersions> {
  const [manifest = {}, policy = {}, list] = await Promise.all([
    read('/api/downloads/manifest', 'API manifest failed'),
    read('/api/version', '/api/version enrich failed'),
    read(R2_DOWNLOADS_JSON, 'R2 enrich failed'),
  ]);
  const channels = asRecord(list?.channels);
  const firstListed = (...entries: unknown[]) => entries.find(isRecord) ?? {};
  const production = releaseOf(
    asRecord(manifest.production),
    policy,
    firstListed(channels.production, channels.staging),
  );
  const preview = releaseOf(asRecord(manifest.preview), policy, firstListed(channels.staging));
  const desktop = firstListed(channels.staging, channels.production);
  const windows = displayVersion(appVersion(desktop, 'windows') || desktop.version);
  const packages = [...new Set([production.apkUrl, preview.apkUrl, ...INSTALLERS.map(({ os }) => installerUrl(os))])];
  const areMissing = await Promise.all(packages.map(isMissing));
  return {
    versionsData: { production, preview },
    desktopHostVersions: {
      windows: list ? windows || preview.version || production.version : '',
      mac: displayVersion(appVersion(desktop, 'mac')),
      linux: displayVersion(appVersion(desktop, 'linux')),
    },
    missing: packages.filter((_, index) => areMissing[index]),
  };
}

/** The channel that the address decides on; null leaves the choice to the visitor. */
export function fixedChannel({ hostname, search }: { hostname: string; search: string }): Channel | null {
  if (new URLSearchParams(search).get('channel') === 'preview') return 'preview';
  if (hostname.includes(BUILD_SETTINGS.previewSiteWord)) return 'preview';
  return hostname.includes(BUILD_SETTINGS.productionSiteWord) ? 'production' : null;
}
