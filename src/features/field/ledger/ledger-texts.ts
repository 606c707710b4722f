/*
 * Turns ledger rows, drills and date keys into the words, icons and tones of the field ledger.
 * Each function works from its arguments and the tables here and keeps nothing between calls, so
 * the caller supplies today's key. The status label is the junction: it adds the clearing word and
 * the change word to a payment method, and falls back to the label of the row's kind.
 */
import { addCalendarDay, formatBusinessDate, formatStoreTime } from '#lib/calendar/index.ts';
import { isoWeekdayOf, weekdayLabel } from '#lib/trade/field/calendar.ts';
import { countText } from '#lib/trade/goods/unit-counts.ts';
import { dotted, firstText } from '#lib/values.ts';
import type { FieldLedgerDrill } from '#services/field/ledger/ledger-drill.ts';
import type { FieldLedgerKind, FieldLedgerRow } from '#services/field/ledger/ledger-rows.ts';
import { UNPRODUCTIVE_REASON_LABELS } from '#services/field/visits/productivity.ts';
import { methodLabel } from '#services/sales/payments/policy/methods.ts';
import type { IconName, Tone } from '#ui/index.ts';

export const FIELD_LEDGER_KINDS: Record<FieldLedgerKind, { label: string; tone: Tone; icon: IconName }> = {
  van_sale: { label: 'Van sale', tone: 'success', icon: 'truck-outline' },
  booked_order: { label: 'Booked order', tone: 'primary', icon: 'reader-outline' },
  collection: { label: 'Collection', tone: 'warning', icon: 'cash-outline' },
  stop: { label: 'Visit', tone: 'neutral', icon: 'location-outline' },
};

const DUTY = 'Duty uses Start day / End day. Visits stay Begin/End.';
const TRACE = 'Visit-stamped lines that compose van / booked / collected for';

/**
 * A visit wins over a Sales Rep when the drill holds both, and an empty id counts as none.
 */
export function fieldLedgerScopeCopy({ visitId, agentUserId }: FieldLedgerDrill) {
  if (visitId) return { title: 'This visit', subtitle: `${TRACE} this visit. KPI cents stay on the run. ${DUTY}` };
  if (agentUserId) {
    const subtitle = `${TRACE} this Sales Rep day. KPI cents stay on the scoreboard. ${DUTY}`;
    return { title: 'This Sales Rep day', subtitle };
  }
  const subtitle = `Visit-stamped van sales, booked orders, collections, and visits. Walk-in till stays on Sales. ${DUTY}`;
  return { title: 'Field ledger', subtitle };
}

export const fieldLedgerClockLabel = (time: string): string => formatStoreTime(time) || '—';

export const fieldLedgerAgentName = (row: FieldLedgerRow): string => firstText(row.agentName) ?? 'Sales Rep';

export const fieldLedgerCustomerName = (row: FieldLedgerRow): string => firstText(row.customerName) ?? 'Customer';

/**
 * A Map takes any string as key, so a reason without a label gives undefined and can fall back to
 * its own code.
 */
const REASONS = new Map(Object.entries(UNPRODUCTIVE_REASON_LABELS));

const TAKEN_BACK: Partial<Record<FieldLedgerKind, string>> = {
  van_sale: 'Voided',
  booked_order: 'Cancelled or changed',
  collection: 'Bounced or handed back',
};

/** What makes a row more than a sale, a booking or a payment of its day. */
export function fieldLedgerChange({ kind, amountCents, isDelivered, isChange }: FieldLedgerRow): string | undefined {
  // The sign is tested first: a delivered order at -500 reads 'Cancelled or changed', not
  // 'Delivered'. A negative `stop` has no entry and gives undefined.
  if (amountCents < 0) return TAKEN_BACK[kind];
  if (isDelivered) return 'Delivered';
  return isChange ? 'Changed' : undefined;
}

/** Of a cheque that brought nothing on the day on which it was taken. */
const clearingLabel = (clearing: string): string => {
  if (clearing === 'cleared') return 'cleared later';
  return clearing === 'bounced' ? clearing : 'pending';
};

export function fieldLedgerStatusLabel(row: FieldLedgerRow): string {
  const { collectionTender: tender, clearing, unproductiveReason: reason } = row;
  // A tender decides before the stop fields are looked at. A bounced cheque at -500 gets the
  // method, 'bounced' and 'Bounced or handed back'.
  if (tender) return dotted(methodLabel(tender), clearing && clearingLabel(clearing), fieldLedgerChange(row));
  if (row.noSale) return dotted('No-sale', reason && (REASONS.get(reason) ?? reason));
  return row.stopStatus === 'active' ? 'Open visit' : FIELD_LEDGER_KINDS[row.kind].label;
}

export const fieldLedgerLineSummary = ({ lines = [] }: FieldLedgerRow): string =>
  dotted(
    ...lines.map(({ productName, quantity, uom }) => dotted(productName, countText({ quantity, unit: uom ?? '' }))),
  );

export function fieldLedgerTrailingTone(row: FieldLedgerRow): Tone {
  // Tested before the active stop, so a no-sale visit that is still open is 'danger', not
  // 'warning'.
  if (row.noSale) return 'danger';
  return row.kind === 'collection' || row.stopStatus === 'active' ? 'warning' : 'neutral';
}

export function fieldLedgerDateHeading(dateKey: string, todayKey: string): string {
  const date = formatBusinessDate(dateKey);
  if (dateKey === todayKey) return `Today · ${date}`;
  // Counted back by calendar day, so on the first of a month yesterday is the last day of the
  // month before. Keys are compared as strings and must share one format.
  if (dateKey === addCalendarDay(todayKey, -1)) return `Yesterday · ${date}`;
  return `${weekdayLabel(isoWeekdayOf(dateKey))} ${date}`;
}
