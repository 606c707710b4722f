// Where this build's releases come from.
import { nowMs } from '#lib/time.ts';
import { asRecord, type JsonRecord, statusWord } from '#lib/values.ts';
import { BUILD_SETTINGS } from '#platform/deployment.ts';
import { getNativePlatform } from '#platform/native.ts';
import { APP_VERSION, BUILD_NUMBER } from '#platform/version.ts';
import { apiFetch } from '#services/cloud/transport.ts';

export const TAG = '[UpdateService]';

export type UpdateChannel = 'production' | 'preview' | 'development';

/**
 * The keys are unknown so that a missing setting can be looked up without a test. An unlisted word
 * gives undefined, and the next source gets its turn.
 */
const CHANNELS = new Map<unknown, UpdateChannel>([
  ['production', 'production'],
  ['preview', 'preview'],
  ['staging', 'preview'],
  ['development', 'development'],
]);

export function getUpdateChannel(): UpdateChannel {
  const native = getNativePlatform();
  // The first source that names a listed channel wins. With "beta" from the over-the-air client
  // and "staging" in the native extra settings, the first lookup fails and the second gives
  // preview. A build in which no source names a listed channel is preview and never production.
  return (
    CHANNELS.get(native?.overTheAir.channel?.trim()) ??
    CHANNELS.get(statusWord(native?.extra.updateChannel, native?.extra.releaseChannel)) ??
    CHANNELS.get(statusWord(BUILD_SETTINGS.updateChannel)) ??
    'preview'
  );
}

export function getVersionInfo() {
  const client = getNativePlatform()?.overTheAir;
  return {
    version: APP_VERSION,
    buildNumber: BUILD_NUMBER,
    channel: getUpdateChannel(),
    runtimeVersion: client?.runtimeVersion ?? 'unknown',
    updateId: client?.updateId ?? 'embedded',
    isEmbeddedLaunch: client?.isEmbeddedLaunch ?? true,
  };
}

/**
 * Production alone has its own host; development shares the preview one.
 */
export const getDownloadHost = (channel: string = getUpdateChannel()): string =>
  channel === 'production' ? BUILD_SETTINGS.downloadHost : BUILD_SETTINGS.previewDownloadHost;

/**
 * The host is looked up at each call, and without an argument it is that of this build's own
 * channel.
 */
const address = (path: string) => (channel?: string) => getDownloadHost(channel) + path;

export const getDownloadPageUrl = address('/download');
export const getVersionsJsonUrl = address('/api/downloads/manifest');
export const getApiApkDownloadUrl = address('/api/downloads/android');

/** One entry for each channel. Null when it can't be had. */
export async function fetchVersionsManifest(): Promise<JsonRecord | null> {
  try {
    const init = { method: 'GET', headers: { 'Cache-Control': 'no-cache' } };
    // The time in the address makes it differ from call to call, so that a cache does not answer
    // with an older manifest.
    const response = await apiFetch(`${getVersionsJsonUrl()}?t=${nowMs()}`, init);
    if (!response.ok) throw new Error(`Status ${response.status}`);
    return asRecord(await response.json());
  } catch (error) {
    console.warn(`${TAG} Could not fetch the versions manifest:`, error);
    return null;
  }
}

/** Empty when the channel has none: a build never takes another channel's release. */
export async function fetchManifestEntry(channel: UpdateChannel): Promise<{ key: string; entry: JsonRecord }> {
  // A failed fetch ends like a manifest without this channel: the caller gets the key with an
  // empty entry.
  const manifest = (await fetchVersionsManifest()) ?? {};
  // Development reads the preview entry too, and staging stands in when preview is null or
  // missing.
  return channel === 'production'
    ? { key: 'production', entry: asRecord(manifest.production) }
    : { key: 'preview', entry: asRecord(manifest.preview ?? manifest.staging) };
}
