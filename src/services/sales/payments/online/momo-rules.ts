// How networks are named, and what the cloud's words about a wallet payment mean.
import { asRecord, isRecord, statusWord } from '#lib/values.ts';

export interface MomoNetworkTheme {
  id: string;
  name: string;
  color: string;
  ink: string;
}

const MTN = { id: 'mtn', name: 'MTN', color: '#FFCC00', ink: '#1A1A1A' };
/**
 * The id is still vodafone while the name reads Telecel, so code that compares ids must not look
 * for telecel.
 */
const TELECEL = { id: 'vodafone', name: 'Telecel', color: '#E4002B', ink: '#FFFFFF' };
const AIRTELTIGO = { id: 'airteltigo', name: 'AirtelTigo', color: '#003DA5', ink: '#FFFFFF' };

export const MOMO_NETWORKS: readonly MomoNetworkTheme[] = [MTN, TELECEL, AIRTELTIGO];

/**
 * An empty, null or unknown network falls through to MTN, so a caller cannot tell from the theme
 * that the network was not recognised.
 */
export function momoNetworkTheme(network?: string | null): MomoNetworkTheme {
  const name = statusWord(network);
  if (['vodafone', 'telecel', 'vodafone-gh'].includes(name)) return TELECEL;
  return ['airteltigo', 'tigo-gh', 'airtel'].includes(name) ? AIRTELTIGO : MTN;
}

/**
 * The first match wins, so the order decides for a message that fits several: "Cancelled after a
 * TIMEOUT" is Timed out, as the timeout row comes before the cancel row.
 */
const GLANCES: [RegExp, string][] = [
  [/timed out|timeout/i, 'Timed out'],
  [/cancel/i, 'Cancelled'],
  [/whitelist|403|refused the payment prompt/i, 'Prompt blocked'],
  [/invalid|wrong code|expired|too many/i, 'Bad code'],
  [/could not prompt|could not send|no prompt/i, 'No prompt'],
];

export const momoFailureGlance = (message?: string | null): string =>
  GLANCES.find(([pattern]) => pattern.test(message ?? ''))?.[1] ?? 'Not paid';

/**
 * The first pattern must fit the whole message, so "successful so far" is not good news; the
 * others may stand anywhere in it. There is no i flag, because the message is lowercased before
 * the test.
 */
const GOOD_NEWS = /^success(ful)?\.?$|payment received|payment confirmed|held in escrow/;
const BAD_NEWS =
  /invalid|fail|could not|timed out|expired|too many|enter a valid|not approve|cancell?ed|refused|whitelist/;

export function momoStatusMessageTone(message?: string | null): 'success' | 'error' | 'neutral' {
  // Good news is tested first, so "Could not send it; payment confirmed" is a success although
  // "could not" is also in BAD_NEWS.
  if (GOOD_NEWS.test(statusWord(message))) return 'success';
  return BAD_NEWS.test(statusWord(message)) ? 'error' : 'neutral';
}

export const isDefinitiveMomoFailure = (status?: string | null): boolean => statusWord(status) === 'failed';

/**
 * Values become trimmed text, so a numeric id 7 equals '7'. Blank ones are skipped, and the result
 * is '' when none is left.
 */
const firstFilled = (...values: unknown[]): string =>
  values.map((value) => String(value ?? '').trim()).find(Boolean) ?? '';

const word = (...values: unknown[]): string => firstFilled(...values).toLowerCase();

/** Only a reason to ask the cloud: an order that holds an earlier payment says the same at every change. */
export function socketEventConfirmsMomoPayment(
  event: unknown,
  target: { saleId?: string | null; paymentRef?: string | null },
): boolean {
  const { id, changes: given } = asRecord(event);
  const changes = isRecord(given) ? given : {};
  const [saleId, paymentRef] = [firstFilled(target.saleId), firstFilled(target.paymentRef)];
  // Without the checks for '', a target with no sale id would match an event with no id, since
  // both come out as ''.
  const isOurs =
    (saleId !== '' && saleId === firstFilled(id, changes.id)) ||
    (paymentRef !== '' && paymentRef === firstFilled(changes.paymentRef, changes.payment_ref));
  if (!isOurs) return false;
  const { paymentStatus, payment_status, buyer_payment_status, buyerPaymentStatus, status } = changes;
  // The first filled field decides: paymentStatus 'pending' beside status 'completed' does not
  // confirm by itself. The funds and escrow fields are still looked at separately.
  const payment = word(paymentStatus, payment_status, buyer_payment_status, buyerPaymentStatus, status);
  return (
    ['completed', 'paid', 'succeeded', 'success', 'successful'].includes(payment) ||
    ['in_escrow', 'received'].includes(word(changes.storeFundsStatus, changes.store_funds_status)) ||
    ['held_in_escrow', 'held'].includes(word(changes.escrowStatus, changes.escrow_status))
  );
}
