// Whether an outlet has been through sorting its goods. Only this device keeps it.
import { upsertRow } from '#db/rows.ts';
import { nowIso } from '#lib/time.ts';

function markSetupCompleted(store_id: string): Promise<void> {
  const now = nowIso();
  const done = { category_setup_completed_at: now, category_setup_skipped: 0, updated_at: now };
  return upsertRow('store_settings', { store_id, ...done });
}

export const categoryOnboardingService = { markSetupCompleted };
