// One payment from a wallet: the name check, the charge, and the wait for its end.
import { createStore } from 'zustand';
import { newSyncUuid } from '#lib/ids.ts';
import { nowMs } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { errorMessage } from '#lib/values.ts';
import { visitOfMoney } from '#services/customers/active-visit.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { hasInternetConnection } from '../policy/online-methods.ts';
import type { PaymentResult } from '../types.ts';
import {
  type DirectReceiveRequest,
  initiateDirectReceive,
  MOMO_OFFLINE_MESSAGE,
  type MomoRegistration,
  verifyMomoRegistration,
} from './direct-receive.ts';
import { verifyPayment } from './gateway.ts';
import { isDefinitiveMomoFailure, momoNetworkTheme, socketEventConfirmsMomoPayment } from './momo-rules.ts';
import {
  forgetCharge,
  keepCharge,
  MOMO_REVIEW,
  makeWayForPayment,
  noteCharge,
  openChargeOf,
  outcomeOf,
  type WalletCharge,
  wasTurnedDown,
} from './open-charges.ts';
import { mayTakePayment } from './under-way.ts';

/**
 * 'entry' leads to 'waiting', and from there to 'paid', 'failed' or 'review'. back() returns from
 * 'waiting' and 'failed' alone; the other two are final for a flow.
 */
export type MomoPhase = 'entry' | 'waiting' | 'paid' | 'failed' | 'review';

export interface DirectReceivePaid {
  /** Empty for a payment onto an account. */
  saleId: string;
  paymentRef: string;
}

/**
 * What the caller knows of the sale. The omitted fields are filled in by the flow from its own
 * state, the name check and the sale's figures.
 */
export type MomoTerms = Omit<
  DirectReceiveRequest,
  'phone' | 'channel' | 'registrationProof' | 'idempotencyKey' | 'subtotalCents'
> & {
  currency: string;
  memo?: unknown;
  /** Why the customer must not be prompted now, or null. */
  findProblem?(): Promise<string | null>;
};

export interface MomoState {
  phase: MomoPhase;
  phone: string;
  channel: string;
  wallet: (MomoRegistration & { expiresAt: number; amountCents: number }) | null;
  busy: 'checking' | 'prompting' | null;
  message: string | null;
  /** The charge that the result is about. The caller's amount may have changed since. */
  charge: WalletCharge | null;
}

export type MomoFlow = ReturnType<typeof createMomoFlow>;

const WAITING = 'Ask the customer to approve the prompt on their phone.';
const NO_ANSWER = 'No answer from the network yet. Still checking: do not charge again.';

/**
 * Names an attempt by network, digits and amount. Spaces or dashes typed differently make no
 * difference, but another amount is another attempt and gets another key.
 */
const attemptOf = ({ phone, channel, amountCents }: Pick<DirectReceiveRequest, 'phone' | 'channel' | 'amountCents'>) =>
  `${channel}:${phone.replace(/\D/g, '')}:${amountCents}`;

/**
 * A subject's open charge may also be one by card. To this flow that counts as none.
 */
function openWalletChargeOf(subject: string): WalletCharge | null {
  const open = openChargeOf(subject);
  return open?.method === 'mobile_money' ? open : null;
}

/** What is known of a charge is kept when a later answer leaves it out. */
function withAnswer(charge: WalletCharge, result: PaymentResult): WalletCharge {
  const { status, reference, transactionId } = result;
  // The defaults step in only where outcomeOf leaves a field undefined, so an answer that is
  // silent on a sum keeps the one known before.
  const { creditedCents = charge.creditedCents, owedCents = charge.owedCents } = outcomeOf(result);
  return {
    ...charge,
    reference: reference ?? charge.reference,
    saleId: transactionId ?? charge.saleId,
    flagged: status === 'double_payment_flagged' || charge.flagged,
    paid: status === 'completed' || charge.paid,
    creditedCents,
    owedCents,
  };
}

/** Whether nobody was charged. After a repeat, a lost answer or a refused session leaves the first request open. */
const tookNothing = (result: PaymentResult, isRepeat: boolean): boolean =>
  wasTurnedDown(result) || (!isRepeat && (!result.data || [401, 403, 404].includes(Number(result.data.statusCode))));

/** Takes up the subject's open charge, if it has one. Call `poll` every few seconds. */
export function createMomoFlow(subject: string, initial: { phone?: string | null; channel?: string | null } = {}) {
  // Phone and channel are only a proposal. If the subject has an open charge, resume() overwrites
  // them before the flow is returned.
  const store = createStore<MomoState>(() => ({
    phase: 'entry',
    phone: initial.phone ?? '',
    channel: momoNetworkTheme(initial.channel).id,
    wallet: null,
    busy: null,
    message: null,
    charge: null,
  }));
  const { getState: state, setState: set } = store;
  // Ties the idempotency key to the attempt it was made for, and lasts as long as the flow.
  let attempt: { of: string; key?: string } | null = null;
  // True while a poll is under way, so a slow answer doesn't let the next tick send a second
  // request.
  let asking = false;
  let handedOver = false;

  // Gives the same key for as long as number, channel and amount stay the same. The name check and
  // the charge therefore share one, and so does a renewed try with unchanged terms.
  function keyFor(amountCents: number): string | undefined {
    const of = attemptOf({ ...state(), amountCents });
    if (attempt?.of !== of) attempt = { of, key: newSyncUuid() };
    return attempt.key;
  }

  function takeUp(charge: WalletCharge): void {
    const { phone, channel, idempotencyKey } = charge.request;
    // The kept charge's own key is taken over. Without it, a prompt for the same wallet and amount
    // would get a new key and look like a second payment.
    attempt = { of: attemptOf(charge.request), key: idempotencyKey };
    set({ phone, channel, charge });
    // Flagged is tested before paid, because withAnswer can leave both true on one charge.
    if (charge.flagged) set({ phase: 'review', message: MOMO_REVIEW });
    else set(charge.paid ? { phase: 'paid', message: null } : { phase: 'waiting', message: WAITING });
  }

  function follow(asked: WalletCharge, result: PaymentResult): void {
    // Reads the stored charge again instead of trusting `asked`, which may be older than what
    // other answers have added since.
    const kept = openWalletChargeOf(subject);
    // A late answer about a charge that has been finished or given up since.
    if (!kept || kept.request.idempotencyKey !== asked.request.idempotencyKey) return;
    const charge = withAnswer(kept, result);
    // Stored before it is shown, so a flow opened later for this subject starts from what this
    // answer said.
    noteCharge(charge);
    set({ charge });
    const flagged = result.status === 'double_payment_flagged';
    if (flagged || result.status === 'completed') {
      set(flagged ? { phase: 'review', message: MOMO_REVIEW } : { phase: 'paid', message: null });
      // Asks for a sync because the cloud has made or changed the sale, and the device still has
      // to hear of it.
      requestSync();
    } else if (isDefinitiveMomoFailure(result.status)) {
      // Only a definitive failure forgets the charge. Clearing `attempt` as well makes the next
      // try use a new key, so the cloud doesn't take it for this ended one.
      forgetCharge(subject);
      attempt = null;
      set({ phase: 'failed', wallet: null, message: result.message ?? null });
    } else if (state().phase === 'waiting') {
      set({ message: result.status === 'pending' ? WAITING : NO_ANSWER });
    }
  }

  async function send(charge: WalletCharge, isRepeat: boolean): Promise<void> {
    const result = await initiateDirectReceive(charge.request);
    // A result without `data` gets here only from a repeat. It becomes 'network_error', since "no
    // internet" arrives as 'failed' and would otherwise end a charge that the customer may still
    // approve.
    if (!tookNothing(result, isRepeat))
      return follow(charge, result.data ? result : { ...result, status: 'network_error' });
    // The state may hold another charge by the time the answer is in. Then that one must not be
    // wiped.
    if (state().charge?.request.idempotencyKey !== charge.request.idempotencyKey) return;
    forgetCharge(subject);
    set({ phase: 'entry', wallet: null, charge: null, message: result.message ?? null });
  }

  async function poll(): Promise<void> {
    const { charge, phase, busy } = state();
    // 'entry' is included because back() leaves a sent prompt open, and it can still be approved.
    // While `busy`, prompt() is at work on the charge itself.
    if (!charge || asking || busy || (phase !== 'waiting' && phase !== 'entry')) return;
    asking = true;
    try {
      // With a reference the cloud is merely asked. Without one the first answer was lost, so the
      // same request is sent again under its old key.
      if (charge.reference) follow(charge, await verifyPayment(charge.reference));
      // A repeat may be the first to arrive and prompt the customer, so it is sent only while they are waited for.
      else if (phase === 'waiting') await send(charge, true);
    } finally {
      asking = false;
    }
  }

  // Runs one step at a time and only from 'entry', so a double tap on the button does nothing.
  // What a step throws becomes the message, and `busy` is released either way.
  async function work(busy: MomoState['busy'], step: () => Promise<void>): Promise<void> {
    if (state().busy || state().phase !== 'entry') return;
    set({ busy, message: null });
    try {
      await step();
    } catch (error) {
      set({ message: errorMessage(error, 'Mobile money charge failed') });
    } finally {
      set({ busy: null });
    }
  }

  async function check(terms: MomoTerms): Promise<void> {
    const { phone, channel } = state();
    const { amountCents } = terms;
    if (phone.replace(/\D/g, '').length < 9) throw new UserError('Enter a valid mobile money number.');
    const idempotencyKey = keyFor(amountCents);
    const wallet = await verifyMomoRegistration({ ...terms, phone: phone.trim(), channel, idempotencyKey });
    // An inactive wallet is kept too, so its name can be shown, but prompt() refuses to charge it.
    // The amount is noted because the check holds for that amount alone.
    set({
      wallet: { ...wallet, amountCents, expiresAt: nowMs() + wallet.expiresInMs },
      message: wallet.status === 'active' ? null : 'Could not use this wallet: it is not active. Try another number.',
    });
  }

  async function prompt({ currency, memo, findProblem, ...terms }: MomoTerms): Promise<void> {
    const { phone, channel, wallet } = state();
    const { amountCents, storeId, saleTotalCents = amountCents, taxCents = 0 } = terms;
    if (!wallet) return;
    // A check made for 5000 doesn't serve for 6000. The moment of expiry itself already counts as
    // expired.
    if (wallet.amountCents !== amountCents || nowMs() >= wallet.expiresAt)
      return set({ wallet: null, message: 'The name check has expired. Check the wallet name again.' });

    const earlier = openWalletChargeOf(subject);
    const asked = attemptOf({ phone, channel, amountCents });
    // The same wallet and amount are already being charged for this subject, so that charge is
    // taken up again and the customer isn't prompted twice.
    if (earlier && attemptOf(earlier.request) === asked) return takeUp(earlier);
    if (!(await hasInternetConnection())) return set({ phase: 'failed', message: MOMO_OFFLINE_MESSAGE });
    // Asked as late as this, after the local checks, so that the answer is fresh when the prompt
    // goes out.
    const problem = await findProblem?.();
    if (problem) throw new UserError(problem);
    // An earlier charge for this subject has to be out of the way before a new one starts. If it
    // turns out to be paid and was not from a wallet, the money came by card.
    const way = await makeWayForPayment(subject);
    if (way === 'paid' && !earlier)
      throw new UserError('Payment received by card already. Choose Card to finish the sale.');
    // The way isn't clear, so the open wallet charge, if there is one, is shown instead of
    // starting another.
    if (way !== 'clear') return resume();
    // A cart that was cleared and rung up again is a new subject, but to the customer it is the same sale.
    const isSame = (other: WalletCharge) => attemptOf(other.request) === asked;
    if (!(await mayTakePayment(terms, { beside: subject, isSame }))) return;

    const taken = { storeId, customerId: terms.customerId, recordedBy: useAuthStore.getState().user?.id };
    // The subtotal is taken from the whole sale, not from the part charged here: a total of 10000
    // with 1500 tax gives 8500. Without a sale total the amount charged stands in for it.
    const request = {
      ...terms,
      visitId: terms.visitId ?? (await visitOfMoney(taken)),
      phone: phone.trim(),
      channel,
      subtotalCents: saleTotalCents - taxCents,
      registrationProof: wallet.registrationProof,
      idempotencyKey: keyFor(amountCents),
    };
    const about = { subject, storeId, amountCents, currency, memo, sentAt: nowMs() };
    const charge: WalletCharge = { ...about, method: 'mobile_money', request, proofExpiresAt: wallet.expiresAt };
    // Must be finished before the request leaves. follow() ignores an answer whose charge isn't
    // stored, and after a restart only the stored charge shows that the customer may have been
    // prompted.
    await keepCharge(charge);
    set({ charge });
    await send(charge, false);
    const { phase, charge: sent } = state();
    // send() leaves 'entry' when the charge ended or was refused outright, in which case no charge
    // is set. If one is, it is open, and from here poll() waits for it.
    if (phase === 'entry' && sent) set({ phase: 'waiting', message: sent.reference ? WAITING : NO_ANSWER });
  }

  // A changed number or network makes the name check worthless, so the wallet goes. Nothing can be
  // edited while a check or prompt is running.
  function edit(change: Partial<Pick<MomoState, 'phone' | 'channel'>>): void {
    if (!state().busy) set({ ...change, wallet: null, message: null });
  }

  function resume(): void {
    const open = openWalletChargeOf(subject);
    if (open) takeUp(open);
  }

  // Done at creation, so that a reopened screen shows the charge in progress and not an empty
  // form.
  resume();

  return {
    store,
    openedAt: nowMs(),
    poll,
    setPhone: (phone: string) => edit({ phone }),
    // Choosing the current channel again does nothing, as an edit would throw away a valid name
    // check.
    setChannel: (channel: string) => void (channel !== state().channel && edit({ channel })),
    check: (terms: MomoTerms) => work('checking', () => check(terms)),
    async prompt(terms: MomoTerms): Promise<void> {
      // The wallet has to be active here; the other conditions are checked in the inner prompt().
      if (state().wallet?.status === 'active') await work('prompting', () => prompt(terms));
    },
    /** An event is only a reason to ask now: nothing but the cloud's answer shows "Paid". */
    async hear(event: unknown): Promise<void> {
      // An event about another sale or payment is ignored. With a match, poll() still applies its
      // own conditions.
      const { saleId, reference } = state().charge ?? {};
      if (socketEventConfirmsMomoPayment(event, { saleId, paymentRef: reference })) await poll();
    },
    /** To the number. A charge that is still open goes on being watched. */
    back(): void {
      const { phase } = state();
      if (phase === 'waiting') set({ phase: 'entry', message: 'The prompt that was sent can still be approved.' });
      // The failed charge is dropped from view as well, otherwise poll() would go on asking about
      // it from 'entry'.
      if (phase === 'failed') set({ phase: 'entry', message: null, charge: null });
    },
    /** The payment, the first time that it is asked for. One to be reviewed only where the cloud has made its sale. */
    handOver(): DirectReceivePaid | null {
      const { phase, charge } = state();
      const isTaken = phase === 'paid' || (phase === 'review' && charge?.saleId);
      if (!isTaken || handedOver) return null;
      // Set for the life of the flow, so two callers, or a screen drawn twice, can't finish the
      // same sale twice.
      handedOver = true;
      return { saleId: charge?.saleId ?? '', paymentRef: charge?.reference ?? '' };
    },
  };
}
