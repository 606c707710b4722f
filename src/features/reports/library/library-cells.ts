// How a field of a library report's row reads in its cell.

import { formatBusinessMinute } from '#lib/calendar/index.ts';
import { numberText } from '#lib/quantity.ts';
import { formatDwellSeconds } from '#lib/trade/field/visit-map.ts';
import { countText } from '#lib/trade/goods/unit-counts.ts';
import { firstNumber, firstText, type JsonRecord } from '#lib/values.ts';

const ROW_KEY_FIELDS =
  `movement_id customer_id sale_id batch_id line_id transfer_id consignment_id cashier_id agent_id reason
  product_id store_id date category hour customer_name product name type activity_id photo_id photo_url photo_links
  collection_id visit_id channel`.split(/\s+/);

export const numberOf = (value: unknown): number => firstNumber(value) ?? 0;

export function textOf(value: unknown): string {
  if (typeof value === 'boolean') return value ? 'Yes' : 'No';
  return typeof value === 'number' ? numberText(value) : formatBusinessMinute(String(value ?? ''));
}

/** The first of the fields that is neither absent, empty nor zero; else the last. */
function firstSet(row: JsonRecord, fields: string): string {
  const values = fields.split(' ').map((field) => row[field]);
  return textOf(values.find(Boolean) ?? values.at(-1));
}

/** The basket is no field: it is reckoned from two others. */
export const isMoneyField = (field: string): boolean => /_cents$|^unaged$|^basket$/.test(field);

const isPercentField = (field: string) => /_pct$|^strike_rate$/.test(field);

/** In the row's `unit`. */
export const isCountOfGoods = (field: string): boolean => /quantity$|^threshold$|^in_depot$/.test(field);

/** Neither an amount nor a share, and without a unit. */
export const isPlainNumber = (field: string): boolean =>
  !isMoneyField(field) && !isPercentField(field) && !isCountOfGoods(field);

export const isFigureField = (field: string, rows: readonly JsonRecord[]): boolean =>
  isMoneyField(field) || isPercentField(field) || rows.some((row) => typeof row[field] === 'number');

const isCostKnown = ({ cost_available, unit_cost_cents }: JsonRecord) =>
  cost_available == null ? unit_cost_cents != null : cost_available === true;

/** Null where the cell holds no amount. */
export function cellCents(field: string, row: JsonRecord): number | null {
  if (!isMoneyField(field) || (field === 'unit_cost_cents' && !isCostKnown(row))) return null;
  if (field !== 'basket') return numberOf(row[field]);
  const visits = numberOf(row.visit_count);
  return visits > 0 ? Math.round(numberOf(row.net_merchandise_cents) / visits) : 0;
}

export function cellText(field: string, row: JsonRecord, money: (cents: number) => string): string {
  const cents = cellCents(field, row);
  if (cents !== null) return money(cents);
  if (field === 'unit_cost_cents' || field === 'cost_available') return isCostKnown(row) ? 'Yes' : 'Missing';
  if (field === 'quantity' && row.sold) return String(row.sold);
  const quantity = isCountOfGoods(field) && firstNumber(row[field]);
  if (typeof quantity === 'number') return countText({ quantity, unit: firstText(row.unit) ?? '' });
  if (isPercentField(field)) return row[field] == null ? 'n/a' : `${numberOf(row[field])}%`;
  if (field === 'avg_dwell_seconds') return formatDwellSeconds(firstNumber(row[field]));
  return field === 'aging_method' ? firstSet(row, 'aging_method_label aging_method') : textOf(row[field]);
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
  const { source, destination } = row;
  // The name of a place is long, and would push out of sight what follows it.
  const parts = [
    firstSet(row, 'product'),
    firstSet(row, 'bucket age_label adjustment_type type status channel'),
    firstSet(row, 'supplier_name'),
    firstSet(row, 'staff_name'),
    // Of goods, where they lay: the outlet only says who filed their movement.
    source && destination
      ? `${textOf(source)} → ${textOf(destination)}`
      : firstSet(row, 'location store_name date last_purchase_at sku'),
  ];
  return { title, meta: parts.filter((part) => part && part !== title).join(' · ') };
}
