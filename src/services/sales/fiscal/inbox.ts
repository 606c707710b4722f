// The business's view of its stamping: what needs a person, what is on its way, and books against stamps.
import * as v from 'valibot';
import { statusWord, sumBy } from '#lib/values.ts';
import type { Href } from '#platform/href.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath, withQuery } from '#services/cloud/api-request.ts';
import { checked, listOf, numeric, textOrNull } from '#services/cloud/reply.ts';
import { fiscalEventSchema } from './events.ts';
import { actOnFiscalEvent } from './fiscal-service.ts';

/**
 * Sent to the cloud as sinceHours when the caller names no other limit.
 */
export const FISCAL_INBOX_STALE_HOURS = 4;
export const FISCAL_INBOX_SETUP_TAB = 'tax';
export const FISCAL_INBOX_SIMULATOR_BANNER = 'Simulator — not a GRA invoice';
export const FISCAL_INBOX_BOOKS_DISCLAIMER = 'Our books versus stamps. This is not a GRA assessment.';

/**
 * The inbox adds three columns to the device's event. Spreading the entries keeps both in step
 * when a column is added there.
 */
const inboxEventSchema = v.object({
  ...fiscalEventSchema.entries,
  needs_you_reason: textOrNull,
  created_at: textOrNull,
  channel: textOrNull,
});

/**
 * A missing or null amount becomes 0, so the sums below need no checks of their own.
 */
const cents = v.nullish(numeric, 0);

const taxPictureSchema = v.object({
  collected_cents: cents,
  refunds_cents: cents,
  credit_notes_cents: cents,
  net_collected_cents: cents,
  stamped_cents: cents,
  unstamped_cents: cents,
});

/**
 * An outlet that answers {} still gives a whole inbox: valibot runs the default {} through the tax
 * picture's schema, which fills each amount with 0. A value of `enabled` that is not a boolean
 * reads as false.
 */
const inboxSchema = v.object({
  mode: textOrNull,
  enabled: v.fallback(v.optional(v.boolean(), false), false),
  needs_you: listOf(inboxEventSchema),
  in_flight: listOf(inboxEventSchema),
  tax_picture: v.nullish(taxPictureSchema, {}),
});

export type FiscalInboxEvent = v.InferOutput<typeof inboxEventSchema>;
export type FiscalTaxPicture = v.InferOutput<typeof taxPictureSchema>;
export type FiscalInbox = v.InferOutput<typeof inboxSchema>;

/** After `hours` a document that is still on its way counts as pending too long. */
export function fetchFiscalInbox(storeId: string, hours = FISCAL_INBOX_STALE_HOURS, signal?: AbortSignal) {
  // NaN and Infinity become undefined here, so neither is passed on as a number of hours.
  const sinceHours = Number.isFinite(hours) ? hours : undefined;
  const path = withQuery(apiPath`/stores/${storeId}/fiscal/inbox`, { sinceHours });
  return checked(inboxSchema, apiClient.get(path, undefined, { signal, suppressPermissionDenied: true }));
}

/**
 * Like the two below, it answers the changed document or null and leaves the device's copy alone,
 * so the caller must fetch again to see the new state in a list.
 */
export const retryFiscalEvent = (storeId: string, eventId: string) => actOnFiscalEvent(storeId, eventId, 'retry');

export const fetchFiscalCallback = (storeId: string, eventId: string) => actOnFiscalEvent(storeId, eventId, 'callback');

/** Unlike the till's, it writes nothing here: the outlet may not be on this device. */
export const markFiscalReprintDone = (storeId: string, eventId: string) =>
  actOnFiscalEvent(storeId, eventId, 'reprint-done');

function sumTaxPictures(pictures: readonly FiscalTaxPicture[]): FiscalTaxPicture {
  const sum = (field: keyof FiscalTaxPicture) => sumBy(pictures, (picture) => picture[field]);
  // Worked out from the sums instead of adding up the outlets' own net amounts, which count as 0
  // where an answer lacks them: 1500 collected, 200 refunded and no credit notes give 1300.
  const net = sum('collected_cents') - sum('refunds_cents') - sum('credit_notes_cents');
  return {
    collected_cents: sum('collected_cents'),
    refunds_cents: sum('refunds_cents'),
    credit_notes_cents: sum('credit_notes_cents'),
    net_collected_cents: net,
    stamped_cents: sum('stamped_cents'),
    unstamped_cents: Math.max(0, net - sum('stamped_cents')),
  };
}

export function mergeFiscalInboxes(inboxes: readonly FiscalInbox[]): FiscalInbox {
  // flatMap flattens the empty list away, so outlets without a mode do not turn the others into
  // 'mixed'.
  const modes = [...new Set(inboxes.flatMap(({ mode }) => mode || []))];
  // flatMap builds a new list, so sorting leaves the inboxes passed in as they were. Dates are
  // compared as text, and an event without one sorts last.
  const newestFirst = (list: 'needs_you' | 'in_flight') =>
    inboxes.flatMap((inbox) => inbox[list]).sort((a, b) => (b.created_at ?? '').localeCompare(a.created_at ?? ''));
  return {
    mode: modes.length > 1 ? 'mixed' : (modes[0] ?? null),
    enabled: inboxes.some(({ enabled }) => enabled),
    needs_you: newestFirst('needs_you'),
    in_flight: newestFirst('in_flight'),
    tax_picture: sumTaxPictures(inboxes.map((inbox) => inbox.tax_picture)),
  };
}

export const isSimulatorInbox = ({ mode }: FiscalInbox): boolean => mode === 'simulator';

type Standing = Pick<FiscalInboxEvent, 'status'> & Partial<FiscalInboxEvent>;

/**
 * The order decides: the cloud's own reason goes first, then a failure, then a reprint. A failed
 * document that also needs a reprint thus answers 'failed'.
 */
export function fiscalNeedsYouReason({ needs_you_reason, status, reprint_needed }: Standing): string | null {
  if (needs_you_reason) return needs_you_reason;
  if (status === 'failed' || status === 'callback_needed') return status;
  if (reprint_needed) return 'reprint_needed';
  // No time is looked at here. 'stale' holds for events the cloud has put under needs_you; a
  // document in flight for a minute would get the same answer.
  return status === 'queued' || status === 'sent' ? 'stale' : null;
}

export type FiscalInboxAction = 'retry' | 'callback' | 'reprint_done';

export function fiscalInboxActions(event: Standing, mayAct: boolean): FiscalInboxAction[] {
  if (!mayAct) return [];
  const reason = fiscalNeedsYouReason(event);
  // Retry and callback exclude each other, as there is one reason: a stale document is retried
  // while queued and called back once sent. The reprint may join either, so a failed event with
  // the flag set gives ['retry', 'reprint_done'].
  const actions: FiscalInboxAction[] = [];
  if (reason === 'failed' || (reason === 'stale' && event.status === 'queued')) actions.push('retry');
  if (reason === 'callback_needed' || (reason === 'stale' && event.status === 'sent')) actions.push('callback');
  if (reason === 'reprint_needed' || event.reprint_needed) actions.push('reprint_done');
  return actions;
}

/**
 * hasOwn keeps a word such as 'constructor' from finding what the object inherits.
 */
const labelIn = (labels: Record<string, string>, value?: string | null) =>
  value && Object.hasOwn(labels, value) ? labels[value] : undefined;

const REASON_LABELS = {
  failed: 'Stamp failed',
  callback_needed: 'Callback needed',
  reprint_needed: 'Reprint stamped slip',
  stale: 'Pending too long',
};

/**
 * A reason from the cloud that has no label here still shows, as 'Needs you'.
 */
export const fiscalNeedsYouLabel = (event: Standing): string =>
  labelIn(REASON_LABELS, fiscalNeedsYouReason(event)) ?? 'Needs you';

export const fiscalDocTypeLabel = (docType?: string | null): string =>
  labelIn({ refund: 'Refund', credit_note: 'Credit note' }, docType) ?? 'Sale';

/**
 * The normalised word is used for matching only; a channel that fits no group is shown just as it
 * came.
 */
export function fiscalChannelLabel(channel?: string | null): string {
  const word = statusWord(channel);
  if (!channel || ['', 'till', 'in_store'].includes(word)) return 'Till';
  if (['field', 'agent', 'van'].includes(word)) return 'Field';
  return ['marketplace', 'online', 'online_b2c', 'online_b2b'].includes(word) ? 'Marketplace' : channel;
}

/**
 * 'mixed' does not come from a single outlet's setting but from mergeFiscalInboxes. No mode, or an
 * unknown one, reads as off.
 */
export const fiscalModeLabel = (mode?: string | null): string =>
  labelIn({ simulator: 'Simulator', sandbox: 'GRA sandbox', live: 'Live', mixed: 'Mixed modes' }, mode) ?? 'EVAT off';

export const fiscalOutletSetupHref = (storeId: string): Href => ({
  pathname: '/merchant/outlets/[storeId]',
  params: { storeId, tab: FISCAL_INBOX_SETUP_TAB },
});
