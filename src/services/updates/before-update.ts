// What protects a sale from an update.
import { codedError } from '#lib/error-codes.ts';
import { isPendingSaleGuardActive } from '#services/till/session/pending-sale.ts';

declare global {
  /** An update is being applied: the splash script does not reload under it, and the desktop quits unasked. */
  var __POS_UPDATING__: boolean | undefined;
}

/** The error's code. Screens may show `FINISH_THE_SALE` under its title. */
export const ACTIVE_SALE_BLOCKS_UPDATE = 'ACTIVE_SALE_BLOCKS_UPDATE';

export const FINISH_THE_SALE = {
  title: 'Finish the sale first',
  message: 'An open cart or checkout is in progress. Complete or clear it before installing the update.',
};

export function assertNoSaleBlocksUpdate(isCompulsory: boolean | undefined): void {
  if (isCompulsory || !isPendingSaleGuardActive()) return;
  const told = `${FINISH_THE_SALE.title}. ${FINISH_THE_SALE.message}`;
  throw Object.assign(codedError(ACTIVE_SALE_BLOCKS_UPDATE, ACTIVE_SALE_BLOCKS_UPDATE), { told });
}

/** An update leaves the database alone, so it goes on without the backup too; a failure is logged as `warning`. */
export async function backUpBeforeUpdate(warning: string): Promise<void> {
  try {
    const { backupPendingUploadsBeforeUpdate } = await import('#services/sync/rescue/backup.ts');
    const { ok, error } = await backupPendingUploadsBeforeUpdate();
    if (!ok) console.warn(warning, error);
  } catch (error) {
    console.warn(warning.replace('backup failed', 'backup threw'), error);
  }
}
