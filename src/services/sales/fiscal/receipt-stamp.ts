import type { LocalDb } from '#db/types.ts';
// Which of a sale's fiscal documents a receipt carries.

import { updateRow } from '#db/rows.ts';
import { sleep } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import { type FiscalMode, normalizeFiscalMode } from '#lib/trade/money/fiscal-mode.ts';
import { isFlagOn, statusWord } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { type FiscalEventFields, isFiscalStamped } from './evat-view.ts';
import { type FiscalEvent, loadLocalFiscalEventsForSale } from './events.ts';
import { markFiscalReprintDone, refreshFiscalEventsForSale } from './fiscal-service.ts';
import { getOutletFiscalMode, isGhanaEvatOn } from './outlet-mode.ts';
import { settleSlip } from './owed-slips.ts';

export interface ReceiptKind {
  receiptType?: string | null;
  returnId?: string | null;
  creditNoteId?: string | null;
}

interface ReceiptOfSale extends ReceiptKind {
  storeId: string;
  saleId: string;
}

export type FiscalPrintArtifact = FiscalEvent & { mode: FiscalMode };

function docTypeOf({ receiptType, returnId, creditNoteId }: ReceiptKind): string {
  const type = statusWord(receiptType);
  if (creditNoteId || type.includes('credit')) return 'credit_note';
  return returnId || /return|refund/.test(type) ? 'refund' : 'sale';
}

/** `events` come newest first. */
export function pickFiscalEventForReceipt<Event extends FiscalEventFields>(
  events: readonly Event[],
  kind: ReceiptKind = {},
): Event | null {
  const having = (column: keyof FiscalEventFields, value?: string | null) =>
    value ? events.find((event) => event[column] === value) : undefined;
  return (
    having('credit_note_id', kind.creditNoteId) ??
    having('return_id', kind.returnId) ??
    having('doc_type', docTypeOf(kind)) ??
    having('doc_type', 'sale') ??
    events[0] ??
    null
  );
}

/** A refund's slip waits for its own stamp: that of the sale, or of an earlier refund, would be a false one. */
function ownEvent(events: readonly FiscalEvent[], kind: ReceiptKind): FiscalEvent | null {
  const isAnother = (own: string | null, wanted?: string | null) => own && wanted && own !== wanted;
  const fitting = events.filter(
    ({ doc_type, return_id, credit_note_id }) =>
      doc_type === docTypeOf(kind) &&
      !isAnother(return_id, kind.returnId) &&
      !isAnother(credit_note_id, kind.creditNoteId),
  );
  return pickFiscalEventForReceipt(fitting, kind);
}

export const loadLocalFiscalEventForSale = async (
  storeId: string,
  saleId: string,
  kind: ReceiptKind = {},
  db?: LocalDb,
) => ownEvent(await loadLocalFiscalEventsForSale(storeId, saleId, db), kind);

export const normalizeFiscalPrintArtifact = (event: FiscalEvent, outletMode?: string | null): FiscalPrintArtifact => ({
  ...event,
  mode: normalizeFiscalMode(event.mode || outletMode) ?? 'simulator',
});

/** Asks the cloud only while the device lacks the stamp. */
export async function loadFiscalArtifactForReceipt(
  receipt: ReceiptOfSale,
  db?: LocalDb,
): Promise<FiscalPrintArtifact | null> {
  const { storeId, saleId } = receipt;
  const outletMode = await getOutletFiscalMode(storeId, db);
  const local = await loadLocalFiscalEventForSale(storeId, saleId, receipt, db);
  const isReady = local?.status === 'stamped' && local.qr_payload;
  const event = isReady ? local : ownEvent(await refreshFiscalEventsForSale(storeId, saleId, db), receipt);
  return event && normalizeFiscalPrintArtifact(event, outletMode);
}

/** On a line that is up but dead, the customer does not wait longer than this for a stamp. */
const STAMP_WAIT_MS = 2000;

async function waitForStamp(receipt: ReceiptOfSale, db?: LocalDb): Promise<void> {
  const patience = Promise.withResolvers<void>();
  const timer = setTimeout(patience.resolve, STAMP_WAIT_MS);
  await Promise.race([
    attempt('[Fiscal] No stamp:', () => loadFiscalArtifactForReceipt(receipt, db)),
    patience.promise,
  ]);
  clearTimeout(timer);
}

const NEW_STAMP_CHECK_MS = 500;
const NEW_STAMP_CHECKS = 12;

/** The authority stamps a sale within seconds once the cloud has it. The simulator's stamp is made up here. */
export async function isStampOnItsWay(storeId: string): Promise<boolean> {
  const mode = await getOutletFiscalMode(storeId);
  return (mode === 'sandbox' || mode === 'live') && (await isGhanaEvatOn(storeId)) && (await isOnline());
}

/** For a sale that was made just now. Its upload is on its way; where the socket is down, the cloud has to be asked. */
export async function waitForNewStamp(receipt: ReceiptOfSale): Promise<void> {
  const { storeId, saleId } = receipt;
  for (let check = 1; check <= NEW_STAMP_CHECKS; check++) {
    if (isFiscalStamped(await loadLocalFiscalEventForSale(storeId, saleId, receipt))) return;
    await sleep(NEW_STAMP_CHECK_MS);
    if (check % 4 === 0) await waitForStamp(receipt);
  }
}

export async function loadOutletEvat(storeId: string, db?: LocalDb) {
  const [evatEnabled, fiscalMode] = await Promise.all([
    isGhanaEvatOn(storeId, undefined, db),
    getOutletFiscalMode(storeId, db),
  ]);
  return { evatEnabled, fiscalMode };
}

/** What a receipt's print options say about E-VAT. */
export async function loadReceiptFiscalOptions(receipt: ReceiptOfSale, { askCloud = true } = {}, db?: LocalDb) {
  const { storeId, saleId } = receipt;
  const { evatEnabled, fiscalMode } = await loadOutletEvat(storeId, db);
  if (askCloud && fiscalMode) await waitForStamp(receipt, db);
  const event = await loadLocalFiscalEventForSale(storeId, saleId, receipt, db);
  return { evatEnabled, fiscalMode, fiscal: event && normalizeFiscalPrintArtifact(event, fiscalMode) };
}

export const FISCAL_ACTION_PERMISSION = ['settings', 'update'] as const;

/** Of the sale or return that a slip is about. */
export const documentIdOf = ({ saleId, returnId }: ReceiptOfSale): string => returnId ?? saleId;

/** A stamped slip is on paper: notes the time for everybody, and takes it off the list where the user may. Never fails. */
export async function noteStampPrinted(event: FiscalEventFields): Promise<void> {
  const { id, store_id, reprint_needed } = event;
  const documentId = event.return_id ?? event.sale_id;
  if (documentId && !event.credit_note_id) settleSlip(documentId);
  if (!id || !store_id || !isFlagOn(reprint_needed)) return;
  const reprinted_at = nowIso();
  await attempt('[Fiscal] Could not mark the reprint:', async () => {
    await updateRow('fiscal_events', id, { reprinted_at });
    await markFiscalReprintDone(store_id, id, reprinted_at);
  });
}
