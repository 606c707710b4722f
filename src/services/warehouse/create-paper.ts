import { seededUuid } from '#lib/seeded-ids.ts';
import { asRecord } from '#lib/values.ts';
import { durableStorage } from '#platform/durable-storage.ts';
import { isOnline } from '#platform/network.ts';
import { ApiError, isRefusal } from '../cloud/api-error.ts';

interface Creation<Form, Made> {
  /** The form that it was typed on: the same at each try. */
  paper?: string;
  /** What is sent. */
  form: Form;
  /** The cancelled paper that said the same. */
  earlier?: string;
  create(form: Form, idempotencyKey?: string): Promise<Made>;
  cancel(id: string): Promise<unknown>;
}

interface Tries<Form = unknown> {
  /** How often it was typed anew after a lost answer. */
  round: number;
  /** What went out without an answer. */
  sent?: { key: string; form: Form };
}

const STORAGE_KEY = 'pos-unanswered-papers';
/** Papers that were thrown away leave theirs behind. */
const MOST = 20;

/** Kept on the device, as a reload or a power cut leaves the paper itself open. */
const storedTries = () => asRecord(durableStorage.getJson(STORAGE_KEY)) as Record<string, Tries | undefined>;

function keepTries(paper: string, tries: Tries): void {
  const { [paper]: before, ...others } = storedTries();
  const isNews = tries.round > 0 || tries.sent;
  if (!before && !isNews) return;
  const kept = Object.entries(others).slice(1 - MOST);
  durableStorage.setJson(STORAGE_KEY, Object.fromEntries(isNews ? [...kept, [paper, tries]] : kept));
}

/** Somebody has shipped or received it: it can't be cancelled any more. */
export const hasMoved = (error: unknown): boolean => error instanceof ApiError && error.code === 'ALREADY_MOVED';

/**
 * Makes a consignment or a transfer, once however often it is tried. Where an answer was lost and the lines have changed
 * since, what the first try may have left in the cloud's list is cancelled: somebody would book it as well.
 */
export async function createFromPaper<Form extends object, Made extends { id: string }>(
  creation: Creation<Form, Made>,
): Promise<Made> {
  const { paper, form, earlier = '', create, cancel } = creation;
  if (!paper) return create(form);
  const { round, sent } = (storedTries()[paper] ?? { round: 0 }) as Tries<Form>;
  const keyIn = (round: number) => seededUuid([paper, JSON.stringify(form) + earlier, round].join());
  const isTypedAnew = sent !== undefined && sent.key !== keyIn(round);
  if (isTypedAnew) {
    const left = await create(sent.form, sent.key).catch((error) => {
      // Then the first try left nothing behind either.
      if (isRefusal(error)) return null;
      throw error;
    });
    if (left) await cancel(left.id);
  }
  const now = { round: isTypedAnew ? round + 1 : round };
  const key = keyIn(now.round);
  // Without a network nothing leaves the device.
  if (await isOnline()) keepTries(paper, { ...now, sent: { key, form } });
  try {
    const made = await create(form, key);
    keepTries(paper, now);
    return made;
  } catch (error) {
    if (isRefusal(error)) keepTries(paper, now);
    throw error;
  }
}
