// Where the silent backup is kept. None of these places is inside the database.
import { attempt } from '#lib/attempt.ts';
import { MINUTE_MS, msSince, nowMs } from '#lib/time.ts';
import { asRecord } from '#lib/values.ts';
import { deleteAppFile, hasAppFiles, readAppFile, writeAppFile } from '#platform/app-files.ts';
import { getOrCreateDeviceId } from '#platform/device-identity.ts';
import { isOnline } from '#platform/network.ts';
import { getDesktopHostApi } from '#platform/runtime.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { API_ERROR_REASON, ApiError, hasApiStatus } from '#services/cloud/api-error.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { documentsOf } from './documents.ts';
import { parseRescuePack, type RescuePack } from './pack.ts';

export const TAG = '[PendingUploadsBackup]';

const FILE = 'pending-uploads-backup.json';
/** Not a name that the wipe takes for data. */
const KEY = 'rescue:pending-uploads';
/** The page's storage is small, and the cart needs it. */
const MAX_ITEM_LENGTH = 1_000_000;

export type BackupSource = 'local' | 'desktop-host-documents' | 'cloud';

export interface FoundPack {
  pack: RescuePack;
  source: BackupSource;
}

interface Place {
  source: BackupSource;
  /** On disk once the write has ended. */
  isDurable: boolean;
  read(): Promise<string | null>;
  write(text: string): Promise<unknown>;
  clear(): Promise<unknown>;
}

const appFile: Place = {
  source: 'local',
  isDurable: true,
  read: () => readAppFile(FILE),
  write: (text) => writeAppFile(FILE, text),
  clear: () => deleteAppFile(FILE),
};

const storedItem: Place = {
  source: 'local',
  isDurable: false,
  read: async () => keyValueStorage.getItem(KEY),
  async write(text) {
    if (text.length > MAX_ITEM_LENGTH) throw new Error('The backup is too large for the key-value store');
    keyValueStorage.setItem(KEY, text);
  },
  clear: async () => keyValueStorage.removeItem(KEY),
};

function devicePlaces(): Place[] {
  const places = hasAppFiles() ? [appFile, storedItem] : [storedItem];
  const host = getDesktopHostApi();
  return host ? places.concat({ source: 'desktop-host-documents', isDurable: true, ...documentsOf(host) }) : places;
}

/** True when the pack has landed in a place that outlives a power cut, or in the only place that this device has. */
export async function writeDeviceCopies(pack: RescuePack): Promise<boolean> {
  const text = JSON.stringify(pack);
  const places = devicePlaces();
  const missed: Place[] = [];
  for (const place of places) {
    await place.write(text).catch((error) => {
      console.warn(`${TAG} Could not write the ${place.source} copy:`, error);
      missed.push(place);
    });
  }
  // A restore takes the first copy that it finds, which must not be an older one.
  if (missed.length < places.length) for (const place of missed) await attempt(`${TAG} Stale copy stays`, place.clear);
  return places.some((place) => !missed.includes(place) && (place.isDurable || places.length === 1));
}

/** False when a copy stays. */
export async function clearDeviceCopies(): Promise<boolean> {
  const outcomes = await Promise.allSettled(devicePlaces().map((place) => place.clear()));
  const failures = outcomes.filter((outcome) => outcome.status === 'rejected');
  for (const { reason } of failures) console.warn(`${TAG} Could not clear a copy:`, reason);
  return failures.length === 0;
}

/** The first copy that can be read. A damaged one in Documents throws, since no place comes after it. */
export async function findDeviceCopy(): Promise<FoundPack | null> {
  for (const { source, read } of devicePlaces()) {
    const text = await attempt(`${TAG} Could not read the ${source} copy:`, read);
    if (!text) continue;
    const parse = () => parseRescuePack(text);
    const pack = source === 'local' ? await attempt(`${TAG} Damaged local copy:`, parse) : parse();
    if (pack) return { pack, source };
  }
  return null;
}

const cloudPath = async (storeId: string, deviceId?: string | null) =>
  apiPath`/stores/${storeId}/devices/${deviceId ?? (await getOrCreateDeviceId())}/pending-upload-backup`;

const QUIETLY = { skipSessionInvalidation: true, suppressPermissionDenied: true, suppressExpectedNotFoundLog: true };

const REST_AFTER_TIMEOUT_MS = 5 * MINUTE_MS;
let timedOutAt = -Infinity;

/** A pack that the line can't carry in time is left for later: it would only slow down the sales on their way up. */
export const mayUpload = async (): Promise<boolean> =>
  msSince(timedOutAt) >= REST_AFTER_TIMEOUT_MS && (await isOnline());

function noteTimeout(error: unknown): never {
  if (error instanceof ApiError && error.reason === API_ERROR_REASON.NETWORK_TIMEOUT) timedOutAt = nowMs();
  throw error;
}

export async function writeCloudCopy(pack: RescuePack): Promise<boolean> {
  if (!(await mayUpload())) return false;
  const body = { pack, checksum: pack.checksum, app_version: pack.appVersion };
  const landed = await attempt(`${TAG} Cloud upload failed:`, async () => {
    await apiClient.put(await cloudPath(pack.storeId, pack.deviceId), body, undefined, QUIETLY).catch(noteTimeout);
    return true;
  });
  return landed === true;
}

export async function findCloudCopy(storeId: string): Promise<FoundPack | null> {
  try {
    // Nobody asks twice: what does not come in time is lost.
    const patiently = { ...QUIETLY, timeoutMs: 2 * MINUTE_MS };
    const { pack } = asRecord(await apiClient.get(await cloudPath(storeId), undefined, patiently));
    return { pack: parseRescuePack(typeof pack === 'string' ? pack : JSON.stringify(pack)), source: 'cloud' };
  } catch (error) {
    if (!hasApiStatus(error, 404)) console.warn(`${TAG} Could not read the cloud copy:`, error);
    return null;
  }
}
