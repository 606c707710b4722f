import { seededUuid } from '#lib/seeded-ids.ts';
import { isOnline } from '#platform/network.ts';
import { isRefusal } from '../cloud/api-error.ts';

interface Creation<Made> {
  /** The form that it was typed on: the same at each try. */
  paper?: string;
  content: string;
  create(idempotencyKey?: string): Promise<Made>;
  cancel(id: string): Promise<unknown>;
}

/** What each paper has sent without an answer, and how often it was typed anew since. */
const papers = new Map<string, { round: number; key?: string; withdraw?(): Promise<unknown> }>();

/**
 * Makes a consignment or a transfer, once however often it is tried. Where an answer was lost and the lines have changed
 * since, what the first try may have left in the cloud's list is cancelled: somebody would book it as well.
 */
export async function createFromPaper<Made extends { id: string }>(creation: Creation<Made>): Promise<Made> {
  const { paper, content, create, cancel } = creation;
  if (!paper) return create();
  const { round, ...sent } = papers.get(paper) ?? { round: 0 };
  const keyIn = (round: number) => seededUuid([paper, content, round].join());
  const isTypedAnew = sent.key !== undefined && sent.key !== keyIn(round);
  if (isTypedAnew) await sent.withdraw?.();
  const now = { round: isTypedAnew ? round + 1 : round };
  const key = keyIn(now.round);
  const withdraw = async () => {
    const left = await create(key).catch((error) => {
      // Then the first try left nothing behind either.
      if (isRefusal(error)) return null;
      throw error;
    });
    if (left) await cancel(left.id);
  };
  const sending = { ...now, key, withdraw };
  // Without a network nothing leaves the device.
  papers.set(paper, (await isOnline()) ? sending : now);
  try {
    const made = await create(key);
    papers.set(paper, now);
    return made;
  } catch (error) {
    if (isRefusal(error)) papers.set(paper, now);
    throw error;
  }
}
