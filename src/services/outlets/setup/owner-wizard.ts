// That an outlet's owner has finished its set-up. Kept on this device alone, and never cleared.
import { getRow, upsertRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { nowIso } from '#lib/time.ts';

export const ownerWizardService = {
  async isComplete(storeId: string): Promise<boolean> {
    return Boolean((await getRow('store_settings', storeId))?.owner_wizard_completed_at);
  },

  markComplete(storeId: string): Promise<void> {
    const now = nowIso();
    return withDbTransaction(async (db) => {
      const created_at = (await getRow('store_settings', storeId, db))?.created_at ?? now;
      const row = { store_id: storeId, owner_wizard_completed_at: now, created_at, updated_at: now };
      await upsertRow('store_settings', row, db);
    });
  },
};
