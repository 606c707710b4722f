// A copy of a store's media files in a folder of its own. A manifest says what is there, so only changes are fetched.

import { sleep } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { counted } from '#lib/quantity.ts';
import { nowIso, nowMs, SECOND_MS } from '#lib/time.ts';
import { asRecord, firstText, type JsonRecord } from '#lib/values.ts';
import { type AppFolder, openAppFolder } from '#platform/app-folder.ts';
import { isPlainFileName, newMediaFileName } from './file-names.ts';

const TAG = '[Bootstrap]';
const MANIFEST = 'manifest.json';
const DOWNLOAD_TIMEOUT_MS = 30 * SECOND_MS;

/**
 * Both the type and the copying in `toMediaAsset` follow from this list, so a field added here
 * reaches both.
 */
const ASSET_FIELDS = ['id', 'entityId', 'productId', 'entityType', 'url', 'checksum', 'filename', 'mimeType'] as const;

export type MediaAsset = Partial<Record<(typeof ASSET_FIELDS)[number], string>>;

/**
 * Picks the known fields out of a loose row. A field without text becomes undefined rather than
 * null, so that the `??` chains and the `= null` defaults in `fill` apply to it.
 */
export const toMediaAsset = (row: JsonRecord): MediaAsset =>
  Object.fromEntries(ASSET_FIELDS.map((field) => [field, firstText(row[field]) ?? undefined]));

interface MediaManifestEntry extends Pick<MediaAsset, 'entityType' | 'entityId' | 'productId'> {
  url: string;
  /**
   * Null when the asset came without a checksum; then the URL alone tells whether it changed.
   */
  checksum: string | null;
  path: string;
  filename: string;
  updatedAt: string;
  mimeType: string | null;
}

interface MediaManifest {
  storeId: string;
  updatedAt: string;
  /**
   * Keyed by the asset key that `fill` derives, which must stay the same between runs for a file
   * to be found again.
   */
  entries: Record<string, MediaManifestEntry>;
}

/**
 * The four counts add up to `total`: each asset ends as downloaded, reused, failed or skipped.
 */
export interface MediaCacheResult {
  total: number;
  downloaded: number;
  reused: number;
  failed: number;
  skipped: number;
  failedAssets: string[];
  finalMessage: string;
}

/** `fraction` is the share of the files that is done. */
type Report = (message: string, fraction: number) => void;

/**
 * Reads what the last run left, as far as it can be used. A missing or torn manifest gives an
 * empty map, so the assets are then treated as new. `url` and `checksum` stay unknown because they
 * are only compared with `===`, where a value of the wrong type simply counts as a change.
 */
async function readEntries(
  folder: AppFolder,
): Promise<Map<string, { filename: string; url: unknown; checksum: unknown }>> {
  const manifest = await attempt(`${TAG} Failed to read media manifest, rebuilding`, async () =>
    JSON.parse((await (await folder.read(MANIFEST))?.text()) ?? '{}'),
  );
  return new Map(
    Object.entries(asRecord(asRecord(manifest).entries)).flatMap(([key, entry]) => {
      const { filename, url, checksum = null } = asRecord(entry);
      // The name is later read, overwritten and joined into a path, so an entry whose name is not
      // a plain file name is dropped and its asset gets a new name.
      return typeof filename === 'string' && isPlainFileName(filename) ? [[key, { filename, url, checksum }]] : [];
    }),
  );
}

/** Under another name until it is whole, so that half a picture is never taken for a cached one. */
async function download(folder: AppFolder, url: string, filename: string): Promise<void> {
  const response = await fetch(url, { signal: AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS) });
  // Fetch resolves on a 404 or 500 too; without this the error page would be stored as the
  // picture.
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  // The time keeps this apart from leftovers of earlier tries. No manifest entry carries such a
  // name, so if the write or move fails, `prune` removes it.
  const temporary = `${filename}.tmp-${nowMs()}`;
  await folder.write(temporary, await response.blob());
  await folder.move(temporary, filename);
}

/** Also removes what failed downloads left behind. */
async function prune(folder: AppFolder, entries: MediaManifestEntry[]): Promise<void> {
  // The manifest is not among its own entries and has to be named here, or it would be deleted
  // with the rest.
  const kept = new Set([MANIFEST, ...entries.map(({ filename }) => filename)]);
  // A folder that cannot be listed is left as it is. Each deletion has its own attempt, so one
  // stubborn file does not keep the others from going.
  for (const name of (await attempt(`${TAG} Failed to list the media folder`, folder.list)) ?? []) {
    if (!kept.has(name)) await attempt(`${TAG} Failed to delete a media file`, () => folder.remove(name));
  }
}

/**
 * Goes through the assets one at a time, adding the outcome of each to `result`, then deletes what
 * no entry names and writes the new manifest. A failed asset does not end the loop.
 */
async function fill(
  folder: AppFolder,
  storeId: string,
  assets: MediaAsset[],
  result: MediaCacheResult,
  report: Report,
) {
  const before = await readEntries(folder);
  // Built afresh rather than changed in place: an asset that is no longer listed gets no entry,
  // and so its file goes in the prune.
  const entries = new Map<string, MediaManifestEntry>();
  // Names from the old manifest are taken from the start, even for assets further down the list.
  // With photo.jpg held by an old entry, a new asset of that name becomes photo-1.jpg instead of
  // overwriting it.
  const inUse = new Set([MANIFEST, ...[...before.values()].map(({ filename }) => filename)]);

  for (const [index, asset] of assets.entries()) {
    const { url, checksum = null, mimeType = null, entityType, entityId, productId } = asset;
    // The share counts the files before this one: the third of four reports 0.5. The 1 is left to
    // the final message in `cacheStoreMedia`.
    const say = (message: string) => report(`${message}…`, index / assets.length);
    const place = `(${index + 1}/${assets.length})`;
    if (!url) {
      result.skipped++;
      say(`Skipping invalid asset ${place}`);
      continue;
    }
    const key = asset.id ?? entityId ?? productId ?? url;
    const old = before.get(key);
    // A known asset keeps its name, so a changed picture replaces the old one in place.
    const filename = old?.filename ?? newMediaFileName(asset, index + 1, inUse);
    const label = asset.filename ?? filename;
    inUse.add(filename);
    say(`Caching ${label} ${place}`);
    try {
      // With an old entry, both checksum and URL must match. Without one, a checksum means there
      // is nothing to compare with, so the file is fetched; an asset without a checksum may take
      // over a file that already lies under its name, as after a lost manifest.
      const unchanged = old ? old.checksum === checksum && old.url === url : checksum === null;
      // The manifest may name a file that has since gone, so the file itself is looked for before
      // it counts as reused.
      if (unchanged && (await folder.read(filename))) {
        result.reused++;
      } else {
        await download(folder, url, filename);
        result.downloaded++;
      }
      const path = `${folder.path}/${filename}`;
      // Reached only when the file is there. A failed asset therefore drops out of the manifest,
      // its old file goes in the prune, and the next run starts it as new.
      entries.set(key, {
        url,
        checksum,
        path,
        filename,
        entityType,
        entityId,
        productId,
        updatedAt: nowIso(),
        mimeType,
      });
    } catch (error) {
      console.warn(`${TAG} Failed to cache ${label}`, error);
      say(`Failed to cache ${label}. Continuing`);
      result.failed++;
      result.failedAssets.push(label);
      // An old file lies there until the prune, and another asset must not take it for its own.
      if (!old) inUse.delete(filename);
    }
  }

  // If the run stops between the prune and the manifest, the old manifest names files that are
  // gone; the read in the loop notices and they are downloaded again.
  await prune(folder, [...entries.values()]);
  const manifest: MediaManifest = { storeId, updatedAt: nowIso(), entries: Object.fromEntries(entries) };
  await attempt(`${TAG} Failed to write media manifest`, () =>
    folder.write(MANIFEST, new Blob([JSON.stringify(manifest, null, 2)])),
  );
}

/**
 * Skipped assets count in the total but not among those to retry: two cached, one failed and one
 * skipped gives "Cached 2/4 media files. 1 file will retry…".
 */
function summaryOf({ downloaded, reused, failed, total }: MediaCacheResult): string {
  const rest = failed
    ? `${counted(failed, 'file')} will retry when you're back online.`
    : 'All media files are ready for offline use.';
  return `Cached ${downloaded + reused}/${total} media files. ${rest}`;
}

/** A file that fails is counted, never thrown. */
export async function cacheStoreMedia(
  storeId: string,
  assets: MediaAsset[],
  report: Report,
): Promise<MediaCacheResult> {
  const result: MediaCacheResult = {
    total: assets.length,
    downloaded: 0,
    reused: 0,
    failed: 0,
    skipped: 0,
    failedAssets: [],
    finalMessage: 'No media assets to cache.',
  };
  // False for an empty list, so no folder is opened for nothing; also falsy when opening fails.
  // The branches below tell the two apart by the number of assets.
  const folder =
    assets.length > 0 &&
    (await attempt(`${TAG} Failed to open the media folder`, () => openAppFolder('upos-media', storeId)));
  if (folder) {
    await fill(folder, storeId, assets, result, report);
    result.finalMessage = summaryOf(result);
  } else if (assets.length > 0) {
    result.failed = assets.length;
    // An asset with neither file name nor URL adds no label, so this list can be shorter than
    // `failed`.
    result.failedAssets = assets.flatMap(({ filename, url }) => filename || url || []);
    result.finalMessage = 'Device storage unavailable. Media files will download when storage is accessible.';
  }
  report(result.finalMessage, 1);
  // Nothing took time, and the message should be seen.
  if (!folder) await sleep(result.failed ? 250 : 150);

  // The log gets at most five labels; the caller gets them all.
  const summary = { storeId, ...result, failedAssets: result.failedAssets.slice(0, 5) };
  if (result.failed) console.warn(`${TAG} Media cache completed with issues`, summary);
  else console.info(`${TAG} Media cache completed`, summary);
  return result;
}
