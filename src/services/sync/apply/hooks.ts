import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { createHooks } from '#lib/hooks.ts';

export type ExhaustedLetter = Pick<
  Row<'sync_dead_letters'>,
  'id' | 'table_name' | 'operation' | 'error_message' | 'replay_count'
>;

export const applyHooks = createHooks({
  /** Makes the missing `sales` rows of one transaction, or of the whole outlet; returns how many it wrote. */
  legacyLocalToSales: async (
    _db: LocalDb,
    _storeId: string,
    _transactionId?: string,
    _options?: { repairProjection: boolean },
  ): Promise<number> => 0,
  enqueueSyncDeadLetterSupportReports: async (_letters: ExhaustedLetter[]): Promise<void> => {},
});
