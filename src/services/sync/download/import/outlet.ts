/*
 * Writes a downloaded outlet to the local database and makes it the active one. importOutlet takes
 * the steps in a fixed order: the store row, its settings with gaps filled, the stock authority,
 * then the marker in the app state. The marker comes last because setActiveStore refuses an id
 * that it cannot find in stores.
 */
import { deleteAppState, setAppState } from '#db/app-state.ts';
import { getRow } from '#db/rows.ts';
import type { LocalDb } from '#db/types.ts';
import { firstNumber, type JsonRecord } from '#lib/values.ts';
import { applyIncomingStockAuthority } from '#services/inventory/floor-stock.ts';
import { type ImportRun, importRows } from './import-run.ts';

const ACTIVE_STORE_KEY = 'active_store_id';

const OPENING_HOURS = '09:00-18:00';

const DEFAULT_BUSINESS_HOURS = {
  monday: OPENING_HOURS,
  tuesday: OPENING_HOURS,
  wednesday: OPENING_HOURS,
  thursday: OPENING_HOURS,
  friday: OPENING_HOURS,
  saturday: OPENING_HOURS,
  sunday: 'Closed',
};

/**
 * Raises a number that is too low and lets a missing one stay null: with a least of 5, 2 becomes
 * 5, 30 stays 30.
 */
function atLeast(least: number, value: unknown): number | null {
  const number = firstNumber(value);
  return number === null ? null : Math.max(least, number);
}

/**
 * Only null or undefined gives way to a default, so an empty list of payment methods stays empty.
 * store_id follows the spread and therefore wins over one in the given settings.
 */
const settingsWithDefaults = (store: JsonRecord, given: JsonRecord): JsonRecord => ({
  ...given,
  store_id: store.id,
  receipt_template: given.receipt_template ?? { header: '', footer: 'Thank you for your business!' },
  tax_configuration: given.tax_configuration ?? {
    tax_included: false,
    default_tax_rate: firstNumber(store.tax_rate) ?? 0,
  },
  payment_methods: given.payment_methods ?? ['cash', 'card', 'mobile'],
  sync_interval_minutes: atLeast(5, given.sync_interval_minutes),
  bootstrap_interval_minutes: atLeast(15, given.bootstrap_interval_minutes),
  auto_lock_minutes: atLeast(0, given.auto_lock_minutes),
  low_stock_threshold: atLeast(0, given.low_stock_threshold),
  currency_code: given.currency_code ?? store.currency_code,
  timezone: given.timezone ?? store.timezone ?? 'Africa/Accra',
  business_hours: given.business_hours ?? DEFAULT_BUSINESS_HOURS,
});

/**
 * Without an id the marker is removed. An unknown id throws before anything is written, so the
 * outlet that was active remains so.
 */
export async function setActiveStore(db: LocalDb, storeId: string | null): Promise<void> {
  if (!storeId) return deleteAppState(ACTIVE_STORE_KEY, db);
  if (!(await getRow('stores', storeId, db))) throw new Error(`Attempted to activate unknown store ${storeId}`);
  await setAppState(ACTIVE_STORE_KEY, storeId, db);
}

/** The outlet with its settings, which then is the active one. */
export async function importOutlet(run: ImportRun, store: JsonRecord, settings: JsonRecord | null): Promise<void> {
  await importRows(run, 'stores', 'the store', [{ ...store, target: store.target ?? ['b2c'] }]);
  await importRows(run, 'store_settings', 'settings', [settingsWithDefaults(store, settings ?? {})]);
  // Also while an unsent edit holds the settings back: the stock that follows is read by it.
  await applyIncomingStockAuthority(run.db, run.storeId, settings?.stock_authority);
  await setActiveStore(run.db, run.storeId);
}
