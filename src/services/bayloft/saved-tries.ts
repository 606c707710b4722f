// A delivery or a transfer is made in the cloud's list first, and then booked. The next press goes on where the last one stopped.
import { errorMessage } from '#lib/values.ts';
import { isRefusal } from '../cloud/api-error.ts';
import { createFromPaper, hasMoved } from '../warehouse/create-paper.ts';
import { refuse, step } from './command-steps.ts';
import type { BayloftRefusal, PaperInput, SavedStep, SaveProgress } from './live-types.ts';

/** Sees to it that an earlier try is never booked. Refuses where its goods have moved. */
type Withdraw = (id: string, done?: SavedStep['done']) => Promise<void>;

/** Whether an earlier try was cancelled. False where its goods have moved. */
export async function cancelled(cancel: () => Promise<unknown>): Promise<boolean> {
  try {
    await cancel();
    return true;
  } catch (error) {
    if (hasMoved(error)) return false;
    return refuse(errorMessage(error, 'Could not cancel the earlier try.'));
  }
}

/** What was typed otherwise and has not moved must not wait to be booked as well. */
export async function withdrawOthers(progress: SaveProgress, contents: string[], withdraw: Withdraw): Promise<void> {
  for (const [content, { id, done }] of progress) {
    if (contents.includes(content) || done === 'cancelled') continue;
    await withdraw(id, done);
    progress.set(content, { id, done: 'cancelled' });
  }
}

export function openTry(progress: SaveProgress, content: string): SavedStep | undefined {
  const tried = progress.get(content);
  return tried?.done === 'cancelled' ? undefined : tried;
}

interface Creation<Form, Made> {
  form: Form;
  create(form: Form, idempotencyKey?: string): Promise<Made>;
  withdraw: Withdraw;
  failure: string;
  /** What the same press has made before. */
  firstId?: string;
}

export async function makeTry<Form extends object, Made extends { id: string }>(
  { key, progress }: PaperInput,
  content: string,
  { form, create, withdraw, failure, firstId }: Creation<Form, Made>,
): Promise<SavedStep> {
  // Lines that are changed back are a paper of their own, not the cancelled one again.
  const earlier = progress.get(content)?.id;
  const make = () => createFromPaper({ paper: key, form, earlier, create, cancel: (id) => withdraw(id) });
  const { id } = await step(make, failure, { id: firstId, stage: 'create' });
  progress.set(content, { id });
  return { id };
}

interface Booking {
  book(id: string): Promise<object>;
  read(id: string): Promise<{ status: string | null }>;
  failure: string;
  stage: BayloftRefusal['stage'];
  done: SavedStep['done'];
}

/** One that somebody has cancelled in the list is refused, and made anew at the next press. */
export async function bookTry(
  progress: SaveProgress,
  content: string,
  id: string,
  { book, read, failure, stage, done }: Booking,
): Promise<void> {
  async function bookOrNote(): Promise<object> {
    try {
      return await book(id);
    } catch (error) {
      if (isRefusal(error) && (await read(id)).status === 'cancelled') progress.set(content, { id, done: 'cancelled' });
      throw error;
    }
  }
  await step(bookOrNote, failure, { id, stage });
  progress.set(content, { id, done });
}
