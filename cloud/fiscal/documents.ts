// One fiscal document for each sale, return and credit note of an outlet that has a fiscal mode.

import { hash } from 'node:crypto';
import { uuidFromHex } from '#lib/ids.ts';
import { fiscalModeFromTaxConfiguration } from '#lib/trade/money/fiscal-mode.ts';
import type { JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { omit } from '../core/input.ts';
import { recordIn } from '../core/known-rows.ts';
import { save } from '../core/rows.ts';
import type { Patch, Row } from '../core/tables.ts';
import { isReturn, returnedSaleId } from '../sales/returns.ts';

export type FiscalDocument = Row<'fiscal_events'>;

export function fiscalModeOf(cloud: Cloud, storeId: string): string | null {
  return fiscalModeFromTaxConfiguration(recordIn(cloud.db.get('store_settings', storeId), 'tax_configuration'));
}

/** The simulator works through its queue; the authority, which is not there, never answers. */
export const waitingStatus = (mode: string): string => (mode === 'simulator' ? 'queued' : 'sent');

export const fiscalRecord = (document: FiscalDocument): JsonRecord => ({
  ...omit(document, ['version', 'deleted_at']),
  reprint_needed: Boolean(document.reprint_needed),
});

/** By Node's own MD5, for every sale has a document. */
export const documentId = (sourceId: string | null) => uuidFromHex(hash('md5', `tavo:fiscal:${sourceId}`));

const NUMBER_PREFIXES = { sale: 'INV', refund: 'REF', credit_note: 'CRN' };

/** Counting them all would take longer with every sale. */
const LAST_OF_OUTLET = 'SELECT invoice_number FROM fiscal_events WHERE +store_id = ? ORDER BY rowid DESC LIMIT 1';

/** What was issued last, which holds until any other document is written. */
const lastIssued = new WeakMap<Cloud, { state: string; storeId: string; serial: number }>();

function lastSerial(cloud: Cloud, storeId: string): number {
  const last = lastIssued.get(cloud);
  if (last?.storeId === storeId && last.state === cloud.db.stateOf('fiscal_events')) return last.serial;
  const number = cloud.db.first<FiscalDocument>(LAST_OF_OUTLET, storeId)?.invoice_number ?? '';
  return Number(/\d+$/.exec(number)?.[0] ?? 0);
}

interface NewDocument extends Patch<'fiscal_events'> {
  store_id: string;
  mode: string;
  doc_type: keyof typeof NUMBER_PREFIXES;
  sale_id: string | null;
}

/** `sourceId` is the id of the sale, return or credit note. */
export function issueDocument(cloud: Cloud, sourceId: string, fields: NewDocument): FiscalDocument {
  const { store_id: storeId } = fields;
  const id = documentId(sourceId);
  const isNew = !cloud.db.get('fiscal_events', id);
  const serial = lastSerial(cloud, storeId) + 1;
  const document = save(cloud, 'fiscal_events', {
    ...fields,
    id,
    status: waitingStatus(fields.mode),
    invoice_number: `${NUMBER_PREFIXES[fields.doc_type]}-${String(serial).padStart(6, '0')}`,
    original_invoice_number:
      fields.doc_type === 'sale' ? null : cloud.db.get('fiscal_events', documentId(fields.sale_id))?.invoice_number,
  });
  if (isNew) lastIssued.set(cloud, { state: cloud.db.stateOf('fiscal_events'), storeId, serial });
  return document;
}

export function issueForTransaction(cloud: Cloud, transaction: Row<'transactions'>, line_item_count: number): void {
  const { id, store_id } = transaction;
  const mode = fiscalModeOf(cloud, store_id);
  if (!mode) return;
  const about = isReturn(transaction)
    ? ({ doc_type: 'refund', sale_id: returnedSaleId(transaction), return_id: id } as const)
    : ({ doc_type: 'sale', sale_id: id } as const);
  issueDocument(cloud, id, { ...about, store_id, mode, line_item_count });
}
