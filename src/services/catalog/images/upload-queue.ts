// Product photos on their way up, one after the other.
import { afterCommit, withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { randomBase36 } from '#lib/ids.ts';
import { createSignal } from '#lib/signal.ts';
import { nowIso, nowMs, SECOND_MS } from '#lib/time.ts';
import { errorMessage, firstNumber, firstText, isRecord } from '#lib/values.ts';
import { getCachedNetworkStatus, subscribeToNetworkStatus } from '#platform/network.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { oneTabAtATime } from '#platform/tabs/one-tab-at-a-time.ts';
import { isGatewayStatus } from '#services/cloud/api-error.ts';
import { countOutboxRows } from '#services/outbox/queries.ts';
import { SQL_OPEN } from '#services/outbox/rules.ts';
import { ImageUploadError, readUploadableImage } from './cdn-upload.ts';
import { deliverPhoto } from './deliver-photo.ts';
import { getProductImageById, removeImageRow } from './image-rows.ts';
import { keepPhoto } from './kept-photos.ts';
import { dropUploads, editUploads, type ImageUploadItem, knownUploads, patchUpload } from './upload-items.ts';

const TAG = '[ImageUploadQueue]';
const MAX_ATTEMPTS = 3;
const RETRY_STEP_MS = 5 * SECOND_MS;
const SHOW_COMPLETED_MS = 5 * SECOND_MS;

const NO_ERROR = { error: undefined, errorCode: undefined, errorStatusCode: undefined, isStranded: undefined };
const FORBIDDEN = {
  error: 'Permission denied. Only admins and managers can upload product images.',
  errorCode: 'FORBIDDEN',
  errorStatusCode: 403,
};

export type ImageUploadEvent = Pick<ImageUploadItem, 'id' | 'status' | 'error'>;

export interface ImageUploadRequest {
  localUri: string;
  productId: string;
  storeId: string;
  fileName?: string;
  displayOrder?: number;
  makePrimary?: boolean;
}

const events = createSignal<ImageUploadEvent>(TAG);
const awaitingTimer = new Set<string>();
/** What the CDN is told about a photo's first attempt. */
const sources = new Map<string, string>();
let running: Promise<void> | null = null;
let isAskedAgain = false;

const getUploadStatus = (id: string) => knownUploads().find((item) => item.id === id);

const getUploadsForProduct = (productId: string) =>
  knownUploads().filter((item) => item.productId === productId && item.status !== 'completed');

async function setStatus(id: string, changes: Partial<ImageUploadItem> & Pick<ImageUploadItem, 'status'>) {
  await patchUpload(id, changes);
  events.emit({ id, status: changes.status, ...(changes.error && { error: changes.error }) });
}

/** The cloud would answer 404 to a photo of a product that it has not heard of. */
export const isProductUnsent = async (productId: string): Promise<boolean> =>
  (await countOutboxRows(`entity_type = 'products' AND operation = 'create' AND entity_id = ? AND ${SQL_OPEN}`, [
    productId,
  ])) > 0;

const readSession = async () => [await secureStorage.getUserId(), await secureStorage.getCurrentStoreId()].join('@');

/** A refusal is left to a person: sending the file again after every sync would only use up their data. */
function lackedLineOrSession(thrown: unknown, status?: number): boolean {
  if (!(thrown instanceof ImageUploadError)) return !status || isGatewayStatus(status);
  return thrown.code === 'AUTH_REQUIRED' || thrown.cause !== undefined || isGatewayStatus(status);
}

async function recordFailure({ id, retryCount: failures }: ImageUploadItem, thrown: unknown): Promise<void> {
  const { code, statusCode } = isRecord(thrown) ? thrown : {};
  const error = errorMessage(thrown, 'Upload failed');
  const errorStatusCode = firstNumber(statusCode) ?? undefined;
  const isStranded = lackedLineOrSession(thrown, errorStatusCode);
  const failure = { error, errorCode: firstText(code) ?? undefined, errorStatusCode, isStranded };
  console.warn(`${TAG} Upload failed:`, error);
  if (statusCode === 403 || /Forbidden|\b403\b/.test(error))
    return setStatus(id, { status: 'failed', ...FORBIDDEN, refusedTo: await readSession() });
  if (statusCode === 401 || code === 'AUTH_REQUIRED') return setStatus(id, { status: 'failed', ...failure });

  const retryCount = failures + 1;
  if (retryCount >= MAX_ATTEMPTS) return setStatus(id, { status: 'failed', retryCount, ...failure });
  awaitingTimer.add(id);
  setTimeout(() => {
    awaitingTimer.delete(id);
    void processQueue();
  }, RETRY_STEP_MS * retryCount);
  return setStatus(id, { status: 'pending', retryCount, ...failure });
}

async function processItem(item: ImageUploadItem): Promise<void> {
  const { id } = item;
  const source = sources.get(id) ?? 'queue';
  sources.delete(id);
  await setStatus(id, { status: 'uploading', lastAttemptAt: nowIso(), ...NO_ERROR });
  try {
    await deliverPhoto(item, source);
  } catch (error) {
    return recordFailure(item, error);
  }
  events.emit({ id, status: 'completed' });
  const forget = () => editUploads((items) => items.filter((each) => each.id !== id));
  setTimeout(() => void attempt(`${TAG} Failed to save queue:`, forget), SHOW_COMPLETED_MS);
}

/** Between passes nothing is being uploaded: what says so was cut off by the end of a page. */
async function recover(): Promise<void> {
  const unsent = knownUploads().filter(({ status }) => status !== 'completed');
  await attempt(`${TAG} Failed to load queue:`, () =>
    editUploads((items) =>
      items
        .filter(({ id, status }) => status !== 'completed' || getUploadStatus(id))
        .map((item) => (item.status === 'uploading' ? { ...item, status: 'pending' } : item)),
    ),
  );
  // Another tab has sent these meanwhile.
  for (const { id } of unsent) {
    if ((getUploadStatus(id)?.status ?? 'completed') === 'completed') events.emit({ id, status: 'completed' });
  }
}

async function runPass(): Promise<void> {
  await recover();
  for (const { id } of knownUploads()) {
    const item = getUploadStatus(id);
    if (item?.status !== 'pending' || awaitingTimer.has(id)) continue;
    if (!getCachedNetworkStatus().isOnline) return console.log(`${TAG} No network, skipping queue processing`);
    if (!(await isProductUnsent(item.productId))) await processItem(item);
  }
}

/** Runs a pass. Asked during one, it runs another after it, so that nothing queued meanwhile is left waiting. */
function processQueue(): Promise<void> {
  isAskedAgain = true;
  running ??= (async () => {
    while (isAskedAgain) {
      isAskedAgain = false;
      // Two tabs that send the same photo would put it on the product twice.
      await attempt(`${TAG} The pass failed:`, () => oneTabAtATime('image-upload-queue', runPass));
    }
    running = null;
  })();
  return running;
}

/** Keeps the photo and its entry in the caller's transaction, and starts on it once that has committed. */
export async function queuePhoto(
  db: LocalDb,
  bytes: Uint8Array,
  { source, ...request }: ImageUploadRequest & { imageId?: string; source?: string },
): Promise<ImageUploadItem> {
  const item: ImageUploadItem = {
    ...request,
    id: `upload-${nowMs()}-${randomBase36(9)}`,
    localUri: await keepPhoto(bytes, db),
    displayOrder: request.displayOrder ?? 0,
    makePrimary: request.makePrimary ?? false,
    status: 'pending',
    retryCount: 0,
    createdAt: nowIso(),
  };
  await editUploads((items) => [...items, item], db);
  afterCommit(db, () => {
    if (source) sources.set(item.id, source);
    events.emit({ id: item.id, status: 'pending' });
    void processQueue();
  });
  return item;
}

/** Fails, rather than promise an upload, when the file is no picture, too large, or cannot be saved. */
async function enqueue(request: ImageUploadRequest): Promise<string> {
  const bytes = await readUploadableImage(request.localUri);
  return (await withDbTransaction((db) => queuePhoto(db, bytes, request), { label: 'image-upload-queue' })).id;
}

/** A row that only stood in for the photo goes with it. */
const removeFromQueue = (id: string): Promise<void> =>
  withDbTransaction(
    async (db) => {
      const item = getUploadStatus(id);
      const row = item?.imageId && item.status !== 'completed' && (await getProductImageById(item.imageId, db));
      if (row) await removeImageRow(db, row);
      await dropUploads((each) => each.id === id, db);
    },
    { reason: 'product-image:unqueued' },
  );

const revive = (id: string) => setStatus(id, { status: 'pending', retryCount: 0, ...NO_ERROR });

async function retry(id: string): Promise<void> {
  if (getUploadStatus(id)?.status !== 'failed') return;
  await revive(id);
  await processQueue();
}

/**
 * For after a sync. A browser on a router without internet says that it is online, so a photo uses up its attempts
 * there; now that the cloud has answered it gets new ones. So does one that a colleague's session was refused.
 */
async function resume(): Promise<void> {
  await processQueue();
  const session = await readSession();
  const mayPassNow = (item: ImageUploadItem) =>
    item.isStranded || (item.errorStatusCode === FORBIDDEN.errorStatusCode && item.refusedTo !== session);
  const stranded = knownUploads().filter((item) => item.status === 'failed' && mayPassNow(item));
  for (const { id } of stranded) await revive(id);
  if (stranded.length > 0) await processQueue();
}

subscribeToNetworkStatus(({ isOnline }) => {
  if (isOnline && knownUploads().length > 0) void processQueue();
});

export const imageUploadQueue = {
  enqueue,
  getUploadStatus,
  getUploadsForProduct,
  getPendingForProduct: (productId: string) =>
    getUploadsForProduct(productId).filter(({ status }) => status === 'pending'),
  removeFromQueue,
  retry,
  resume,
  processQueue,
  isSending: (): boolean => running !== null,
  addListener: events.subscribe,
  /** The getters answer from memory: a screen awaits this once before it asks them. */
  load: (): Promise<void> => attempt(`${TAG} Failed to load queue:`, () => editUploads((items) => items)),
};
