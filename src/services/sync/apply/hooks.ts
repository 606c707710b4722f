/*
 * Declares a hook that takes a batch of dead letters, without their payloads.
 */
import type { Row } from '#db/schema/index.ts';
import { createHooks } from '#lib/hooks.ts';

export type ExhaustedLetter = Pick<
  Row<'sync_dead_letters'>,
  'id' | 'table_name' | 'operation' | 'error_message' | 'replay_count'
>;

export const applyHooks = createHooks({
  // This default ignores its letters and resolves.
  enqueueSyncDeadLetterSupportReports: async (_letters: ExhaustedLetter[]): Promise<void> => {},
});
