// What a receipt says about its E-VAT stamp: nothing, that it is awaited, or the stamp itself.

import type { Row } from '#db/schema/index.ts';
import { formatSlipTime } from '#lib/calendar/index.ts';
import { nowIso, toIso } from '#lib/time.ts';
import { DEFAULT_STORE_TIMEZONE } from '#lib/time-zone.ts';
import { normalizeFiscalMode } from '#lib/trade/money/fiscal-mode.ts';
import { simulatorSeedOf, synthesizeSimulatorEvatFields } from '#lib/trade/money/simulator-stamp.ts';
import { asRecord, asRecords, firstNumber, firstText, isFlagOn, statusWord } from '#lib/values.ts';

export const EVAT_PENDING_BANNER = 'EVAT STAMP PENDING — GRA QR not ready';
export const EVAT_SIMULATOR_BANNER = 'SIMULATOR — not a GRA invoice';
export const EVAT_BLOCK_TITLE = 'EVAT RECEIPT INFORMATION';
/** Where the values of the block's lines begin. */
export const EVAT_LABEL_COLUMNS = 18;
export const EVAT_PREVIEW_PENDING_HINT = 'Tap to preview QR';
export const EVAT_PREVIEW_QR_HINT = 'Tap to preview pending';

/**
 * All fields are optional because a preview may have no stored event at all, just a sale id to
 * start from.
 */
export type FiscalEventFields = Partial<Omit<Row<'fiscal_events'>, 'reprint_needed'>> & {
  reprint_needed?: boolean | number;
};

/**
 * `kind` alone does not tell whether a stamp is real: a simulator's preview is "stamped" too, yet
 * still carries its pending banner.
 */
export interface EvatReceiptView {
  kind: 'off' | 'pending' | 'stamped';
  simulator: boolean;
  /** A simulator's preview, which a screen may flip between its QR code and its pending banner. */
  previewToggle: boolean;
  pendingBanner: string | null;
  simulatorBanner: string | null;
  blockLines: string[];
  qrPayload: string | null;
  reprintNeeded: boolean;
}

/**
 * Also the base that the other views are spread from. It is handed out as the same object each
 * time, so nobody may change a view in place.
 */
const OFF: EvatReceiptView = {
  kind: 'off',
  simulator: false,
  previewToggle: false,
  pendingBanner: null,
  simulatorBanner: null,
  blockLines: [],
  qrPayload: null,
  reprintNeeded: false,
};

const STAMP_FIELDS = ['sdc_id', 'receipt_number', 'internal_data', 'signature', 'mrc', 'qr_payload'] as const;

export const isFiscalStamped = (event?: FiscalEventFields | null): boolean => statusWord(event?.status) === 'stamped';

/**
 * An empty string counts as missing, like null: a stamp is complete only when all six fields hold
 * something.
 */
export const hasEvatPrintSafeFields = (event: FiscalEventFields): boolean => STAMP_FIELDS.every((key) => event[key]);

export function isSimulatorMode(event?: FiscalEventFields | null, outletMode?: string | null): boolean {
  // The event's own mode comes first, so a document keeps its mode if the outlet has since been
  // switched. The outlet's mode counts only where the event has none that is recognised.
  return (normalizeFiscalMode(event?.mode) ?? normalizeFiscalMode(outletMode)) === 'simulator';
}

export const formatEvatStampDate = (stampedAt?: string | null): string =>
  formatSlipTime(stampedAt, DEFAULT_STORE_TIMEZONE);

export function printedSaleLineCount(sale: unknown): number {
  const { items, transaction } = asRecord(sale);
  // An empty `items` list also falls through to the transaction's, and without either the count is
  // 0.
  return asRecords(items).length || asRecords(asRecord(transaction).items).length;
}

/** Until the cloud's stamp is here, the simulator's has the time of its sale, or each look at it would show another. */
function soldAt(sale: unknown): string | null {
  const { transaction_date, transaction } = asRecord(sale);
  const at = transaction_date ?? asRecord(transaction).transaction_date;
  return typeof at === 'number' ? toIso(at) : firstText(at);
}

function simulatorStamp(event: FiscalEventFields, sale: unknown): FiscalEventFields {
  // The order of the spreads matters: if even one stamp field is missing, the made-up ones
  // overwrite those the event has. A count that is missing, zero or negative is replaced by the
  // number of lines on the sale.
  return {
    ...event,
    ...(hasEvatPrintSafeFields(event) ? {} : synthesizeSimulatorEvatFields(simulatorSeedOf(event))),
    stamped_at: event.stamped_at ?? soldAt(sale),
    line_item_count: Math.max(0, firstNumber(event.line_item_count) ?? 0) || printedSaleLineCount(sale),
  };
}

function blockLinesOf(stamp: FiscalEventFields): string[] {
  // The order here is the order on paper. Labels are padded to 18 columns, so "SDC ID:" gets 11
  // spaces and "LINE-ITEM COUNT:" two; a longer label would push its value out of line.
  const values = {
    'SDC ID:': stamp.sdc_id,
    'RECEIPT NUMBER:': stamp.receipt_number,
    'INTERNAL DATA:': stamp.internal_data,
    'SIGNATURE:': stamp.signature,
    'MRC:': stamp.mrc,
    'DATE & TIME:': formatEvatStampDate(stamp.stamped_at ?? nowIso()),
    'LINE-ITEM COUNT:': stamp.line_item_count ?? 0,
  };
  return [
    EVAT_BLOCK_TITLE,
    ...Object.entries(values).map(([label, value]) => label.padEnd(EVAT_LABEL_COLUMNS) + (value ?? '')),
  ];
}

export function resolveEvatReceiptView(
  event: FiscalEventFields | null | undefined,
  enabled: boolean,
  options: { outletMode?: string | null; previewSeed?: string | null; sale?: unknown } = {},
): EvatReceiptView {
  // An existing event is shown even where stamping is switched off by now.
  if (!event && !enabled) return OFF;
  const simulator = isSimulatorMode(event, options.outletMode);
  const stamped = isFiscalStamped(event);
  const view = {
    ...OFF,
    simulator,
    pendingBanner: stamped ? null : EVAT_PENDING_BANNER,
    reprintNeeded: isFlagOn(event?.reprint_needed),
  };
  // Outside the simulator an unstamped sale ends here, with a banner but neither lines nor QR
  // code. The simulator goes on and fills in a stamp to preview.
  if (!stamped && !simulator) return { ...view, kind: 'pending' };

  // Reached without an event only in simulator mode, where `previewSeed` takes the place of the
  // sale's id.
  const source = event ?? { sale_id: options.previewSeed };
  const stamp = simulator ? simulatorStamp(source, options.sale) : source;
  // An unstamped simulator event leaves with both banners set and the toggle on. A screen can use
  // either, while `evatPrintedBanners` drops the pending one.
  return {
    ...view,
    kind: 'stamped',
    previewToggle: !stamped,
    simulatorBanner: simulator ? EVAT_SIMULATOR_BANNER : null,
    blockLines: blockLinesOf(stamp),
    qrPayload: stamp.qr_payload || null,
  };
}

export type SimulatorPreviewDisplay = 'qr' | 'pending';

export const nextSimulatorPreviewDisplay = (shown: SimulatorPreviewDisplay): SimulatorPreviewDisplay =>
  shown === 'qr' ? 'pending' : 'qr';

/** Paper has no toggle: a preview prints as stamped. */
export const evatPrintedBanners = (view: EvatReceiptView): string[] =>
  [view.simulatorBanner, view.previewToggle ? null : view.pendingBanner].filter((line) => line !== null);
