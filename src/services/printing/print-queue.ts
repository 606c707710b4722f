// Jobs that wait for their printer. They live in storage alone, so they outlast a power cut and all tabs see the same.
import { createChain } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { DAY_MS, nowMs } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { isRecord } from '#lib/values.ts';
import type { PaperSize } from '#platform/bridge/paper.ts';
import { durableStorage } from '#platform/durable-storage.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { oneTabAtATime } from '#platform/tabs/one-tab-at-a-time.ts';
import { noteOf } from './advice.ts';
import { printerEvents } from './events.ts';
import { STORAGE_KEYS } from './settings.ts';
import type { PrintOptions, PrintPriority } from './types.ts';

interface JobOptions {
  printerId?: string;
  priority?: PrintPriority;
  error?: string;
  metadata: Pick<PrintOptions, 'copies' | 'openCashDrawer' | 'cutPaper' | 'slip'> & {
    /** That it was written for. */
    paperSize?: PaperSize;
    /** Of the fiscal document whose stamp is on it. */
    stampId?: string;
  };
}

export interface PrintJob extends JobOptions {
  id: string;
  payload: string;
  /** A failed job waits until somebody retries or cancels it. */
  status: 'pending' | 'failed';
  attempts: number;
  createdAt: number;
}

/** False when the job's printer is out of reach; throws when printing went wrong. */
type PrintHandler = (job: PrintJob) => Promise<boolean>;

const MAX_JOBS = 200;
const MAX_ATTEMPTS = 10;
/** Older jobs are dropped: the customer has left, and the receipt can be reprinted from its sale. */
const MAX_AGE_MS = DAY_MS;
const RANKS = { high: 0, normal: 1, low: 2 };

const inOrder = createChain();

const isJob = (value: unknown): value is PrintJob => isRecord(value) && typeof value.payload === 'string';

/** In the order in which they will print. */
function getAllJobs(): PrintJob[] {
  const stored = durableStorage.getJson(STORAGE_KEYS.PRINT_QUEUE);
  const rank = (job: PrintJob) => RANKS[job.priority ?? 'normal'];
  return (Array.isArray(stored) ? stored.filter(isJob) : [])
    .filter((job) => nowMs() - job.createdAt < MAX_AGE_MS)
    .sort((a, b) => rank(a) - rank(b));
}

function getStats(): { total: number; pending: number; failed: number } {
  const jobs = getAllJobs();
  const pending = jobs.filter((job) => job.status === 'pending').length;
  return { total: jobs.length, pending, failed: jobs.length - pending };
}

function save(jobs: PrintJob[]): void {
  if (jobs.length > 0) durableStorage.setJson(STORAGE_KEYS.PRINT_QUEUE, jobs);
  else durableStorage.removeItem(STORAGE_KEYS.PRINT_QUEUE);
  printerEvents.emitQueueUpdated(jobs.length, getStats().pending);
}

/** Throws when the job cannot be kept. */
async function addJob(payload: string, options: JobOptions): Promise<PrintJob> {
  const jobs = getAllJobs();
  if (jobs.length >= MAX_JOBS) throw new UserError('The print queue is full. Reconnect the printer, then print again.');
  const job: PrintJob = { ...options, id: newSyncUuid(), payload, status: 'pending', attempts: 0, createdAt: nowMs() };
  save([...jobs, job]);
  if (keyValueStorage.getItem(STORAGE_KEYS.PRINT_QUEUE)?.includes(job.id)) return job;
  // The page's storage is full, so all depends on the copy.
  await durableStorage.saved().catch((error) => {
    removeJob(job.id);
    throw error;
  });
  return job;
}

function replaceJob(id: string, next: (job: PrintJob) => PrintJob[]): boolean {
  const jobs = getAllJobs();
  if (!jobs.some((job) => job.id === id)) return false;
  save(jobs.flatMap((job) => (job.id === id ? next(job) : job)));
  return true;
}

const updateJob = (id: string, changes: Partial<PrintJob>): boolean =>
  replaceJob(id, (job) => [{ ...job, ...changes }]);

const removeJob = (id: string): boolean => replaceJob(id, () => []);

async function tryJob(job: PrintJob, print: PrintHandler): Promise<boolean> {
  try {
    if (!(await print(job))) return false;
    removeJob(job.id);
    // On disk before the next job starts, or a power cut would bring the printed ones back.
    await attempt('[PrintQueue] Could not save the queue:', durableStorage.saved);
    return true;
  } catch (error) {
    const attempts = job.attempts + 1;
    updateJob(job.id, {
      attempts,
      status: attempts < MAX_ATTEMPTS ? 'pending' : 'failed',
      error: noteOf(error, 'Print failed'),
    });
    return false;
  }
}

async function drain(print: PrintHandler): Promise<void> {
  // After a failed job, later jobs for the same printer wait, so that the order is kept.
  const stuck = new Set<string | undefined>();
  const nextJob = () => getAllJobs().find((job) => job.status === 'pending' && !stuck.has(job.printerId));
  for (let job = nextJob(); job; job = nextJob()) {
    if (!(await tryJob(job, print))) stuck.add(job.printerId);
  }
}

/** One pass at a time, across tabs too, so that no job prints twice. */
const processQueue = (print: PrintHandler): Promise<void> =>
  inOrder(() => oneTabAtATime(STORAGE_KEYS.PRINT_QUEUE, () => drain(print)));

export const printQueue = { addJob, updateJob, removeJob, getAllJobs, getStats, processQueue, clear: () => save([]) };
