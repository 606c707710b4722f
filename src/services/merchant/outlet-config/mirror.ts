// What the cloud has just taken, copied to this device. Nothing is queued, and nothing here fails a save.
import { getRow, updateRow, upsertRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { attempt } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import { GHANA_DEFAULT_TAX_COMPONENTS } from '#lib/trade/money/tax-config.ts';
import { asRecord, asRecords, firstText, isFlagOn, isRecord, type JsonRecord } from '#lib/values.ts';
import { invalidateUserStoresCache } from '#services/auth/user-stores.ts';
import { isGhanaOutletForm } from '#services/sales/fiscal/outlet-form.ts';
import { useAuthStore } from '#state/auth-store.ts';
import type { OutletForm } from './form.ts';

/**
 * Shared by both copies, as a failure of either means the same: the cloud has the save and this
 * device does not.
 */
const FAILED = '[OutletConfig] Could not copy the save to this device';

/** A device that never downloaded the outlet has no row, and needs none. */
export const mirrorShopSettings = (storeId: string, columns: Partial<Row<'store_settings'>>) =>
  attempt(FAILED, () => withDbTransaction((db) => updateRow('store_settings', storeId, columns, db)));

/**
 * Prefers the cloud's answer. Without one, a Ghana outlet gets a new configuration, and another
 * outlet keeps its stored one with the switches updated. Null means that there is nothing to
 * write.
 */
function savedTaxConfiguration(answered: unknown, stored: unknown, form: OutletForm): JsonRecord | null {
  const isGhana = isGhanaOutletForm(form);
  const switches = { taxes_enabled: form.taxIncluded, tax_included: form.taxIncluded };
  if (!isRecord(answered) && !isGhana) return stored ? { ...asRecord(stored), ...switches } : null;
  // Undefined when taxes or stamps are off; `JSON.stringify` then leaves the key out.
  const fiscal_mode = form.taxIncluded && form.fiscalEnabled ? form.fiscalMode : undefined;
  const configuration = isRecord(answered)
    ? answered
    : { ...switches, jurisdiction: 'GH', components: [], fiscal_mode };
  // Also holds for an answer from the cloud: a Ghana outlet with taxes on and `components: []`
  // gets the default lines. With taxes off the empty list stays.
  const lacksLines = isGhana && form.taxIncluded && asRecords(configuration.components).length === 0;
  return lacksLines ? { ...configuration, ...switches, components: GHANA_DEFAULT_TAX_COMPONENTS } : configuration;
}

export async function mirrorSavedProfile(storeId: string, answered: JsonRecord, form: OutletForm): Promise<void> {
  // The cloud's values go before the form's. A rate that is not a number adds no key, so the old
  // rate stays in the row and in the selected store.
  const saved = {
    name: firstText(answered.name) ?? form.displayName.trim(),
    updated_at: firstText(answered.updated_at) ?? nowIso(),
    tax_included: isFlagOn(answered.tax_included ?? form.taxIncluded) ? 1 : 0,
    ...(typeof answered.tax_rate === 'number' && { tax_rate: answered.tax_rate }),
  };
  // One transaction covers both tables, so the store's tax flag and its tax configuration change
  // together or not at all.
  await attempt(FAILED, () =>
    withDbTransaction(
      async (db) => {
        await updateRow('stores', storeId, saved, db);
        // Read before the upsert, since the stored configuration may be the base of the new one.
        const stored = (await getRow('store_settings', storeId, db))?.tax_configuration;
        const configuration = savedTaxConfiguration(answered.tax_configuration, stored, form);
        if (!configuration) return;
        const tax_configuration = JSON.stringify(configuration);
        await upsertRow('store_settings', { store_id: storeId, tax_configuration, updated_at: saved.updated_at }, db);
      },
      { changed: ['stores', 'store_settings'], reason: 'outlet-config-tax-saved' },
    ),
  );
  // Runs after the copy whether or not that worked, so the open screens follow the cloud. Another
  // selected outlet is left alone.
  const { selectedStore } = useAuthStore.getState();
  if (selectedStore?.id === storeId) useAuthStore.setState({ selectedStore: { ...selectedStore, ...saved } });
  invalidateUserStoresCache();
}
