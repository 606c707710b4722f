/*
 * Checks how answers and events from the cloud are read as the state of a payment. The service
 * tests hand resetDevice a function that makes the reply, and look at what comes back and, in
 * some, at the requests that were sent. The tests of the wallet rules need no reply, as those are
 * plain functions from a message, a network name or an event to a result. Many rows hold signals
 * that contradict each other, to fix which of them wins.
 */
import { expect, test } from 'vitest';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { paymentService } from '../payment-service.ts';
import {
  momoFailureGlance,
  momoNetworkTheme,
  momoStatusMessageTone,
  socketEventConfirmsMomoPayment,
} from './momo-rules.ts';

useTestDatabase();

const request = {
  phone: '0244000000',
  channel: 'mtn',
  amountCents: 500,
  storeId: 'adum',
  registrationProof: 'p',
  subtotalCents: 500,
  saleTotalCents: 500,
  fulfillmentMode: 'take_now',
};

// The flag for a double payment outranks paid, and paid outranks pending. Success is true for a
// pending charge too, so it does not mean that money has arrived.
test.each([
  [{ status: 'paid', double_payment_flagged: true }, 'double_payment_flagged', true],
  [{ status: 'paid', pending: true }, 'completed', true],
  [{ store_funds_status: 'in_escrow' }, 'completed', true],
  [{ status: 'CREATED' }, 'pending', true],
  [{ status: 'declined' }, 'failed', false],
])('a charge answered with %j is %s', async (reply, status, success) => {
  const { requests } = resetDevice(() => reply);
  expect(await paymentService.initiateDirectReceive(request)).toMatchObject({ status, success });
  // The total is part of the request given to the service, but must not go out with the charge.
  expect(requests[0]?.body).not.toHaveProperty('sale_total_cents');
});

// Here pending outranks declined, and an empty reply is pending too: neither may end a charge that
// could still be paid.
test.each([
  [{ status: ' SUCCESS ' }, 'paid'],
  [{ status: 'declined', pending: true }, 'pending'],
  [{ status: 'Abandoned' }, 'failed'],
  [{}, 'pending'],
])('a verification of %j is %s', (reply, outcome) => expect(paymentService.resolveVerifyOutcome(reply)).toBe(outcome));

// The reply has a proof but not how long it holds, and an open charge needs that time to know when
// asking again is harmless.
test('a wallet check without a lifetime is refused', async () => {
  resetDevice(() => ({ name: 'AMA', status: 'active', registration_proof: 'p' }));
  await expect(paymentService.verifyMomoRegistration(request)).rejects.toThrow('Could not verify');
});

test("an outlet's online tenders are kept, and not offered at another", async () => {
  const { requests } = resetDevice(({ path }) => ({
    methods: [{ id: 'cash', name: 'Theirs' }, ...(path.includes('adum') ? [{ id: 'card' }] : [])],
  }));
  const names = async (storeId: string) =>
    (await paymentService.getPaymentMethods(false, { storeId })).map(({ name }) => name);
  expect([await names('adum'), await names('tafo'), await names('adum')]).toEqual([
    ['Cash', 'card'],
    ['Cash'],
    ['Cash', 'card'],
  ]);
  // Three lookups make two requests: the second one for adum is answered from what was kept, and
  // tafo's answer has not replaced it.
  expect(requests).toHaveLength(2);
});

// Glance and tone are worked out separately and may differ: 403 has a glance of its own, but no
// word that makes the tone an error.
test.each([
  ['Cancelled after a TIMEOUT', 'Timed out', 'error'],
  ['Error 403', 'Prompt blocked', 'neutral'],
  ['Could not send it; payment confirmed', 'No prompt', 'success'],
  ['Successful.', 'Not paid', 'success'],
  ['Successful so far', 'Not paid', 'neutral'],
])('%s reads as %s', (message, glance, tone) =>
  expect([momoFailureGlance(message), momoStatusMessageTone(message)]).toEqual([glance, tone]),
);

test('networks are known by their aliases', () =>
  expect(['VODAFONE-GH', ' airtel ', ''].map((name) => momoNetworkTheme(name).name)).toEqual([
    'Telecel',
    'AirtelTigo',
    'MTN',
  ]));

test.each([
  [{ id: 'other', changes: { status: 'paid' } }, false],
  [{ id: 'other', changes: { payment_ref: 'R', store_funds_status: 'received' } }, true],
  [{ id: 7, changes: { escrow_status: 'Held' } }, true],
  [{ id: '7', changes: { paymentStatus: 'pending', status: 'completed' } }, false],
  [{ id: '7' }, false],
])('the event %j confirms: %s', (event, confirms) =>
  expect(socketEventConfirmsMomoPayment(event, { saleId: '7', paymentRef: 'R' })).toBe(confirms),
);
