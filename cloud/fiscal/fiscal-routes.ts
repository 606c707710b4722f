/*
 * Answers the fiscal calls of an outlet: it shows documents and credentials, switches the fiscal
 * mode, issues credit notes and moves documents along. The mode in the store settings decides
 * whether fiscal documents are on, while the credentials row keeps the mode, TIN and branch even
 * when they are off. Calls on one document go through `onDocument`, which finds it within the
 * caller's outlet and shapes the reply. New documents and their numbers come from `issueDocument`.
 */
import { allocateCents } from '#lib/money.ts';
import { parseTimeMs, toIso } from '#lib/time.ts';
import { FISCAL_MODES } from '#lib/trade/money/fiscal-mode.ts';
import { asRecord, clamp, firstNumber, firstText, isFlagOn, sumBy } from '#lib/values.ts';
import { type Call, described, oncePerKey } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { saveEdit } from '../core/edits.ts';
import { editedIn, pick, pickTyped, requireOneOf, requirePositive, requireText } from '../core/input.ts';
import { conflict, found, invalid } from '../core/refusal.ts';
import { create, save } from '../core/rows.ts';
import { can, holdsAnyRight } from '../members/access.ts';
import { ANY_MEMBER, atOutlet, type WorkCall } from '../members/entries.ts';
import { ANY_RIGHT } from '../members/rights.ts';
import { isCalledOff } from '../sales/sale-state.ts';
import { fiscalCalls } from './calls.ts';
import { type FiscalDocument, fiscalModeOf, fiscalRecord, issueDocument, waitingStatus } from './documents.ts';
import { inboxOf } from './inbox.ts';
import { changeDocument, stamp } from './stamping.ts';

const MANAGE = 'settings:update';

/** A return's own id finds its document too. */
const OF_SALE_SQL = `
  SELECT * FROM fiscal_events WHERE store_id = ? AND ? IN (sale_id, return_id) ORDER BY created_at DESC, rowid DESC`;

/**
 * Turns a step on one document into a handler. What the step returns is what the caller sees, so
 * it must hand back the changed row, or the old one where nothing was to be done.
 */
const onDocument = (act: (cloud: Cloud, document: FiscalDocument) => FiscalDocument) => (call: WorkCall) => {
  // With the outlet in the key, the id of another outlet's document is simply not found.
  const key = { store_id: call.actor.store.id, id: requireText(call.params, 'eventId') };
  return { event: fiscalRecord(act(call.cloud, found(call.cloud.db.find('fiscal_events', key), 'Fiscal document'))) };
};

/** Whoever prints says so. Only who manages the settings takes the slip off the list. */
function notePrinted(call: WorkCall) {
  const isManager = can(call.actor, MANAGE);
  // A missing time counts as Infinity and so becomes now, as does one in the future: at 09:05,
  // 09:10 is noted as 09:05, but 09:00 stays.
  const printedMs = Math.min(parseTimeMs(call.body.printed_at) ?? Infinity, call.cloud.now());
  // Spreading `false` adds nothing, so for others `reprint_needed` keeps its value.
  const note = { reprinted_at: toIso(printedMs), ...(isManager && { reprint_needed: false }) };
  return onDocument((cloud, document) => changeDocument(cloud, document, note))(call);
}

function credentialsOf(cloud: Cloud, storeId: string) {
  const mode = fiscalModeOf(cloud, storeId);
  const stored = cloud.db.get('fiscal_credentials', storeId);
  // Null means never set up. A mode in the settings without a credentials row still gets an
  // answer, with no TIN, branch or key.
  if (!mode && !stored) return null;
  const { tin = null, branch = null, has_key } = stored ?? {};
  return { mode: mode ?? stored?.mode, tin, branch, has_key: Boolean(has_key), enabled: mode !== null };
}

function saveCredentials(call: WorkCall) {
  const { cloud, body } = call;
  const { id } = call.actor.store;
  const enabled = isFlagOn(body.enabled);
  const edited = editedIn(body);
  const stands = cloud.db.get('fiscal_credentials', id)?.mode;
  // An edited mode wins, then the stored one. The body's own counts only while no mode is stored.
  const mode = requireOneOf({ mode: stands ?? body.mode, ...pick(edited, ['mode']) }, 'mode', FISCAL_MODES);
  const pending = cloud.db.number("SELECT count(*) FROM fiscal_events WHERE store_id = ? AND status <> 'stamped'", id);
  // Asks for confirmation only when a mode is really being switched off; an outlet that is already
  // off passes. Failed documents count as pending too, as everything but `stamped` does.
  if (!enabled && fiscalModeOf(cloud, id) && pending > 0 && !isFlagOn(body.confirm_disable)) {
    throw conflict('Some fiscal documents are not stamped yet.', 'FISCAL_PENDING_EVENTS', { pending });
  }

  const has_key = firstText(body.security_key) ? true : undefined;
  const saved = save(cloud, 'fiscal_credentials', { ...pickTyped(edited, ['tin', 'branch']), id, mode, has_key });
  // Looks at the saved row, not the body, so a TIN, branch or key from an earlier call need not be
  // sent again.
  if (enabled && mode !== 'simulator' && !(saved.has_key && saved.tin && saved.branch)) {
    throw invalid('security_key', 'Sandbox and live need a security key, TIN, and branch.');
  }
  const settings = found(cloud.db.get('store_settings', id), 'Settings');
  // The spread keeps the other tax settings. Switching off clears the mode only here, and
  // `fiscalModeOf` reads it from here.
  const tax_configuration = { ...asRecord(settings.tax_configuration), fiscal_mode: enabled ? mode : undefined };
  saveEdit(cloud, 'store_settings', settings, { tax_configuration });
  return { credentials: credentialsOf(cloud, id) };
}

function issueCreditNote({ cloud, body }: Call, store_id: string): FiscalDocument {
  const sale = found(cloud.db.find('sales', { id: requireText(body, 'sale_id'), store_id }), 'Sale');
  const amount_cents = requirePositive(body, 'amount_cents');
  if (!Number.isInteger(amount_cents)) throw invalid('amount_cents', 'The amount must be a whole number of cents.');
  const mode = fiscalModeOf(cloud, store_id);
  if (!mode) throw conflict('E-VAT is off for this outlet.', 'FISCAL_OFF');
  if (isCalledOff(sale)) throw conflict('This sale was called off.', 'SALE_VOIDED');
  const notes = cloud.db.where('credit_notes', { sale_id: sale.id });
  // Includes the note being asked for. On a sale of 10000 with 6000 credited, another 4000 is
  // refused, while 3999 passes.
  const credited = sumBy(notes, (note) => note.amount_cents) + amount_cents;
  if (credited >= sale.total_cents) {
    throw conflict('A credit note cannot cover the whole invoice.', 'VOID_WHOLE_SALE_FORBIDDEN');
  }

  // Takes the tax share of all notes together, less what earlier ones took, so rounding cannot add
  // up from note to note. With 1500 tax on 11500, a first note of 2300 takes 300; a second of 4600
  // brings the share to 900 and takes 600.
  const tax_cents =
    allocateCents(sale.tax_cents, credited, sale.total_cents) - sumBy(notes, (earlier) => earlier.tax_cents);
  // The note comes first, as its id is what the document's id is derived from.
  const note = create(cloud, 'credit_notes', { sale_id: sale.id, amount_cents, tax_cents, reason: body.reason });
  const about = { sale_id: sale.id, credit_note_id: note.id, line_item_count: 1 };
  return issueDocument(cloud, note.id, { ...about, doc_type: 'credit_note', store_id, mode });
}

/**
 * Retry and callback hand back a document unchanged when its status does not call for them: retry
 * leaves a stamped one alone, and callback acts only on `callback_needed`.
 */
export const fiscalRoutes = described(fiscalCalls, {
  'GET /stores/:storeId/fiscal/sales/:saleId': atOutlet(ANY_MEMBER, ({ cloud, actor, params }) => {
    const documents = cloud.db.all<FiscalDocument>(OF_SALE_SQL, actor.store.id, requireText(params, 'saleId'));
    // Members without any right get an empty list, not a refusal.
    return { events: holdsAnyRight(actor) ? documents.map(fiscalRecord) : [] };
  }),

  'GET /stores/:storeId/fiscal/credentials': atOutlet(['settings:read', MANAGE], (call) => ({
    credentials: credentialsOf(call.cloud, call.actor.store.id),
  })),

  'PUT /stores/:storeId/fiscal/credentials': atOutlet(MANAGE, saveCredentials),

  'POST /stores/:storeId/fiscal/events/:eventId/reprint-done': atOutlet(ANY_RIGHT, notePrinted),

  'POST /stores/:storeId/fiscal/events/:eventId/retry': atOutlet(
    MANAGE,
    onDocument((cloud, document) =>
      document.status === 'stamped'
        ? document
        : changeDocument(cloud, document, { status: waitingStatus(document.mode), last_error: null }),
    ),
  ),

  'POST /stores/:storeId/fiscal/events/:eventId/callback': atOutlet(
    MANAGE,
    onDocument((cloud, document) => (document.status === 'callback_needed' ? stamp(cloud, document) : document)),
  ),

  'POST /stores/:storeId/fiscal/credit-notes': atOutlet(MANAGE, (call) => {
    const { id } = call.actor.store;
    // Run twice, this would add a second note that also counts against the sale, hence one run per
    // key.
    return oncePerKey(call, () => ({ event: fiscalRecord(issueCreditNote(call, id)) }));
  }),

  'GET /stores/:storeId/fiscal/inbox': atOutlet(['reports:view_financial', MANAGE], (call) => {
    const { id } = call.actor.store;
    // An explicit 0 is kept, as only a missing number becomes 4. The upper bound is a year, so
    // 10000 becomes 8760.
    return inboxOf(call.cloud, id, clamp(firstNumber(call.query.sinceHours) ?? 4, 0, 24 * 365));
  }),
});
