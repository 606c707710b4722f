// How a field of a report's row reads in its cell.

import { formatBusinessDate, isCalendarDay } from '#lib/calendar/index.ts';
import { formatDwellSeconds } from '#lib/trade/field/visit-map.ts';
import { firstNumber, type JsonRecord } from '#lib/values.ts';

const MONEY_KEYS =
  `outstanding moq avg_order tax_vat tax_nhil tax_getfund tax_other net amount net_merchandise average_ticket
  estimated_value estimated_cost_value line_total net_sales discounts returns unit_cost cost received_cost estimated_cogs
  van_sale collected booked`.split(/\s+/);

const MONEY_FIELDS: Record<string, string> = {
  ...Object.fromEntries(MONEY_KEYS.map((key) => [key, `${key}_cents`])),
  unaged: 'unaged',
  ordered_cost: 'total_cost_cents',
};

const FALLBACK_FIELDS: Record<string, string> = {
  primary:
    'customer_name institution_name category product name cashier_name agent_name batch_code status channel hour',
  secondary: 'store_name product reference date',
  meta: 'age_label status cycle_hours visit_count hold_reason',
  aging_method: 'aging_method_label aging_method',
};

const ROW_KEY_FIELDS =
  `movement_id customer_id sale_id batch_id line_id transfer_id consignment_id cashier_id agent_id reason
  product_id store_id date category hour customer_name product name type activity_id photo_id photo_url photo_links
  collection_id visit_id channel`.split(/\s+/);

const numbers = new Intl.NumberFormat('en', { maximumFractionDigits: 3 });

export const numberOf = (value: unknown): number => firstNumber(value) ?? 0;

export function textOf(value: unknown): string {
  if (typeof value === 'number') return numbers.format(value);
  return isCalendarDay(value) ? formatBusinessDate(value) : String(value ?? '');
}

/** The first of the fields that is neither absent, empty nor zero; else the last. */
function firstSet(row: JsonRecord, fields: string): string {
  const values = fields.split(' ').map((field) => row[field]);
  return textOf(values.find(Boolean) ?? values.at(-1));
}

export const isMoneyKey = (key: string): boolean => key === 'basket' || key in MONEY_FIELDS;

const isPercentKey = (key: string) => key.endsWith('_pct') || key === 'strike_rate';

export const isFigureKey = (key: string): boolean =>
  isMoneyKey(key) || isPercentKey(key) || /(quantity|_count|_days|_hours|_seconds|threshold)$/.test(key);

/** The field whose value a column shows. */
export const fieldOfKey = (key: string): string => MONEY_FIELDS[key] ?? key;

/** Null where the cell holds no amount. */
export function cellCents(key: string, row: JsonRecord): number | null {
  if (!isMoneyKey(key) || (key === 'unit_cost' && row.cost_available !== true)) return null;
  if (key !== 'basket') return numberOf(row[fieldOfKey(key)]);
  const visits = numberOf(row.visit_count);
  return visits > 0 ? Math.round(numberOf(row.net_merchandise_cents) / visits) : 0;
}

export function cellText(key: string, row: JsonRecord, money: (cents: number) => string): string {
  const cents = cellCents(key, row);
  if (cents !== null) return money(cents);
  if (key === 'unit_cost' || key === 'cost_available') return row.cost_available === true ? 'Yes' : 'Missing';
  if (isPercentKey(key)) return row[key] == null ? 'n/a' : `${numberOf(row[key])}%`;
  if (key === 'avg_dwell_seconds') return formatDwellSeconds(firstNumber(row[key]));
  const fallbacks = FALLBACK_FIELDS[key];
  return fallbacks ? firstSet(row, fallbacks) : textOf(row[key]);
}

/** One key a row. Rows that are alike in every naming field, as two counts of one product, are told apart by their place. */
export function libraryRowKeys(reportId: string, rows: readonly JsonRecord[]): Map<JsonRecord, string> {
  const taken = new Set<string>();
  return new Map(
    rows.map((row, index) => {
      const key = [reportId, ...ROW_KEY_FIELDS.map((field) => row[field]).filter(Boolean)].join(':');
      const own = taken.has(key) ? `${key}:${index}` : key;
      taken.add(key);
      return [row, own];
    }),
  );
}

export function phoneLines(row: JsonRecord): { title: string; meta: string } {
  const title =
    firstSet(
      row,
      'customer_name institution_name category product name hour cashier_name agent_name reason_label reference status',
    ) || firstSet(row, 'channel date store_name');
  const parts = [
    firstSet(row, 'store_name date last_purchase_at sku'),
    firstSet(row, 'bucket age_label channel type adjustment_type supplier_name'),
  ];
  return { title, meta: parts.filter((part) => part && part !== title).join(' · ') };
}
