// A channel's package on the phone, and the note of how far its download has come.
import { attempt, attemptSync } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import { requireNativePlatform, type SavedDownload } from '#platform/native.ts';
import { keyValueStorage } from '#platform/storage.ts';
import {
  APK_HEAD_BYTES,
  assessDownloadedApk,
  CORRUPT_APK_USER_MESSAGE,
  decodeBase64ToBytes,
  ZIP_EOCD_SEARCH_MAX,
} from './apk-checks.ts';
import {
  type ApkIdentity,
  type ApkResumeSnapshot,
  bytesToResumeData,
  isStoredApkResumeSnapshot,
  normaliseVersion,
  shouldReusePartialApk,
} from './apk-resume.ts';

export const TAG = '[ApkUpdateService]';

export interface ApkUpdateResult {
  success: boolean;
  error?: string;
  filePath?: string;
  installerOpened?: boolean;
  versionUnchanged?: boolean;
}

export const failure = (error: string): ApkUpdateResult => ({ success: false, error });

export const files = () => requireNativePlatform().files;

/**
 * Without a folder the result is null, which callers must handle as no place to store. Channel
 * production gives tavo-pos-production.apk.
 */
const fileIn = (folder: string | null, channel: string) => (folder ? `${folder}tavo-pos-${channel}.apk` : null);

/** Not in the cache if it can be helped: the system may empty that in mid-download. */
export const downloadPathOf = (channel: string) => fileIn(files().documentFolder ?? files().cacheFolder, channel);

export const stagingPathOf = (channel: string) => fileIn(files().cacheFolder, channel);

/**
 * Without a document folder the download and staging paths are the same file, and the set keeps it
 * from being handled twice.
 */
const distinct = (...paths: (string | null)[]) => [...new Set(paths)].filter((path) => path !== null);

const snapshotKey = (channel: string) => `apk_resume_snapshot:${channel}`;

/**
 * An absent note is parsed as null, and a record without a text url, fileUri and channel ends as
 * null too, so callers see one case: nothing to resume.
 */
export function loadResumeSnapshot(channel: string): ApkResumeSnapshot | null {
  const stored = attemptSync(`${TAG} Failed to load APK resume snapshot`, (): unknown =>
    JSON.parse(keyValueStorage.getItem(snapshotKey(channel)) ?? 'null'),
  );
  if (!isStoredApkResumeSnapshot(stored)) return null;
  const updatedAt = typeof stored.updatedAt === 'string' ? stored.updatedAt : nowIso();
  return { ...stored, targetVersion: normaliseVersion(stored.targetVersion), updatedAt };
}

export function writeResumeSnapshot({ channel, targetVersion }: ApkIdentity, state: SavedDownload): void {
  // The state is spread first, so the channel, version and time given here win over fields of the
  // same name in it.
  const snapshot: ApkResumeSnapshot = { ...state, channel, targetVersion, updatedAt: nowIso() };
  attemptSync(`${TAG} Failed to persist APK resume snapshot`, () =>
    keyValueStorage.setItem(snapshotKey(channel), JSON.stringify(snapshot)),
  );
}

export const removeResumeSnapshot = (channel: string): void => keyValueStorage.removeItem(snapshotKey(channel));

export async function removeFiles(warning: string, ...paths: (string | null)[]): Promise<void> {
  // Each path has its own attempt, so a file that cannot be removed does not keep the next one in
  // place.
  for (const path of distinct(...paths)) await attempt(`${TAG} ${warning}`, () => files().remove(path));
}

/**
 * The source goes only after the copy is complete, so a failed copy leaves it for another try.
 * Equal paths must return early, or the remove would delete the only file. The true tells a
 * finished move from a failed attempt.
 */
async function move(from: string, to: string): Promise<true> {
  if (from === to) return true;
  await files().copy(from, to);
  await files().remove(from);
  return true;
}

/** The resume data of a partial file that can be used; without one the place is cleared. */
export async function prepareDownloadFile(download: ApkIdentity): Promise<string | undefined> {
  const snapshot = loadResumeSnapshot(download.channel);
  const candidates = distinct(download.filePath, stagingPathOf(download.channel));
  for (const filePath of candidates) {
    const { exists, size } = await files().info(filePath);
    // The note is compared with the place being looked at, not the final one: a partial file in
    // the cache matches only a note whose fileUri names the cache.
    const { reuse, resumeData } = shouldReusePartialApk(snapshot, exists, size, { ...download, filePath });
    // A failed move gives the next candidate its turn. After a move, a note of 900000 over a file
    // of 1000 bytes resumes at 1000.
    if (reuse && (await attempt(`${TAG} Failed to move cached APK partial`, () => move(filePath, download.filePath)))) {
      // After a flat battery the note can be ahead of the file, and the check would not see the hole.
      return bytesToResumeData(Math.min(Number(resumeData), size));
    }
  }
  // The note goes before the files: a file whose removal fails then has no note, and
  // shouldReusePartialApk turns it down.
  removeResumeSnapshot(download.channel);
  await removeFiles('Failed to remove an old APK', ...candidates);
  return undefined;
}

async function discardDownloadedApk(path: string, channel: string): Promise<void> {
  removeResumeSnapshot(channel);
  await removeFiles('Failed to discard corrupt APK', path, downloadPathOf(channel), stagingPathOf(channel));
}

async function readEnds(path: string) {
  const { size } = await files().info(path);
  const read = async (position: number, length: number) =>
    decodeBase64ToBytes(await files().readBase64(path, position, length));
  // A file shorter than the search length is read whole, with the tail starting at 0 and never
  // below it.
  const tailLength = Math.min(ZIP_EOCD_SEARCH_MAX, size);
  return { size, head: await read(0, Math.min(APK_HEAD_BYTES, size)), tail: await read(size - tailLength, tailLength) };
}

/**
 * Judges the package by its size and two ends, without loading it whole. A file that cannot be
 * read is treated like a corrupt one: note and files go, and the failure carries no filePath.
 */
export async function assertUsableDownloadedApk(
  path: string,
  channel: string,
  expectedSize?: number,
): Promise<ApkUpdateResult> {
  const ends = await attempt(`${TAG} Could not read downloaded APK for integrity check`, () => readEnds(path));
  if (ends) {
    const { ok, reason } = assessDownloadedApk({ ...ends, expectedSize });
    if (ok) return { success: true, filePath: path };
    console.warn(`${TAG} APK failed integrity check`, { reason, size: ends.size, expectedSize });
  }
  await discardDownloadedApk(path, channel);
  return failure(CORRUPT_APK_USER_MESSAGE);
}
