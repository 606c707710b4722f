// What somebody left unsent when they lost their access. They can't send it any more, but whoever signs in next can.
import { FRESH_START, markFailed, patchOutboxRows, withOutboxWrite } from './marks.ts';
import { requeueWhatOvertook } from './overtaking.ts';
import { selectOutboxRows } from './queries.ts';

const ACCESS_ENDED = 'Access ended — could not sync this change';

export const freezeRows = (ids: readonly string[]): Promise<void> =>
  markFailed(ids, ACCESS_ENDED, { retryPolicyReason: 'non_retriable' });

/** The cloud judges each row by what its author was allowed at the time. */
export function thawFrozenRows(): Promise<void> {
  return withOutboxWrite(async (db) => {
    const rows = await selectOutboxRows(`sync_status = 'failed' AND last_error = ?`, [ACCESS_ENDED], db);
    const ids = rows.map(({ id }) => id);
    await patchOutboxRows(ids, FRESH_START, db);
    for (const id of ids) await requeueWhatOvertook(id, db);
  });
}
