/*
 * Drives the whole path from a tap to an open visit against a synced test device, with only the
 * position, the navigation and the prompts replaced. Each prompt's title is recorded in `asked`
 * and answered by `answer`, so a test states what the rep says and then checks which questions
 * came and what was stored. The clock is moved by hand because positions and days depend on it.
 * The shared variables are set anew before each test, except the clock offset, which keeps
 * growing.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getRow, updateRow } from '#db/rows.ts';
import { DAY_MS, MINUTE_MS, nowIso, nowMs, setClock, toIso } from '#lib/time.ts';
import { registerActionSheet } from '#platform/alerts.ts';
import * as location from '#platform/capabilities/location.ts';
import { router } from '#platform/navigation.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { type AgentVisit, endVisit, getActiveVisit } from '#services/field/agent-visit-service.ts';
import { type AgentDutySession, findOpenDutySession } from '#services/field/duty-session-service.ts';
import { consumeStillAtStopAsk, requestStillAtStopAsk } from '#services/field/stop/still-at-stop.ts';
import { type RemoteVan, readMyVan } from '#services/field/van/my-van.ts';
import { clearLiveSale, useCartStore } from '#state/cart-store.ts';
import type { CartActiveVisit, CartItem } from '#state/cart-types.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { DEMO_PEOPLE, demoCustomerId } from '../../../../cloud/demo/business.ts';
import { forceEndDay } from '../oversight/force-end-day.ts';
import { beginCustomerVisit } from './begin-visit.ts';
import { ensureFieldActionReady, visitForAction } from './ensure-ready.ts';

// The rest of the module stays real. Permission is always granted, so whether there is a position
// depends on the capture alone.
vi.mock('#platform/capabilities/location.ts', async (original) => ({
  ...(await original<typeof location>()),
  requestLocationPermission: async () => true,
  captureCurrentCoordinates: vi.fn(),
}));

const { storeId, setOnline } = useSyncedDevice('yaw');
const [YAW, ADWOA, EFUA] = [DEMO_PEOPLE.yaw.id, demoCustomerId('adwoa'), demoCustomerId('efua')];

let asked: string[];
let answer: (title: string) => boolean;
let hasFix: boolean;
/**
 * Not reset between tests. Each one starts at least two minutes later than the one before, so a
 * position remembered by an earlier test has expired; starting from 0 again could bring it back.
 */
let offsetMs = 0;

/** The last position is remembered for a minute. */
function loseFix(): void {
  // Both halves are needed: new captures fail, and the two-minute jump outlasts the remembered
  // one.
  hasFix = false;
  offsetMs += 2 * MINUTE_MS;
  setClock(() => Date.now() + offsetMs);
}

beforeEach(() => {
  setOnline(false);
  clearLiveSale();
  loseFix();
  // Must follow loseFix, which turns the position off; the other way round every test would start
  // without one.
  [asked, answer, hasFix] = [[], () => true, true];
  vi.spyOn(router, 'replace').mockReturnValue();
  vi.spyOn(router, 'push').mockReturnValue();
  // Looks at `hasFix` when called, so a test or an answer can give or take the position midway.
  vi.mocked(location.captureCurrentCoordinates).mockImplementation(async () => {
    if (!hasFix) throw new Error('No position');
    return { latitude: 6.7, longitude: -1.62, accuracy: 10 };
  });
  return registerActionSheet((request) => {
    if (!request) return;
    asked.push(request.title);
    // True presses the last button and false the first. The title is pushed before the check, so
    // from the tenth prompt on the first button is pressed whatever the answer, which stops a
    // retry loop from running forever.
    request.buttons.at(asked.length < 10 && answer(request.title) ? -1 : 0)?.onPress?.();
  });
});
afterEach(() => {
  setClock();
  vi.restoreAllMocks();
});

test('the first visit starts the day, and asking for it again resumes it', async () => {
  await beginCustomerVisit(ADWOA, { action: 'collect' });
  const visit = await getActiveVisit(storeId, YAW);
  expect(useCartStore.getState()).toMatchObject({
    activeVisit: { visitId: visit?.id },
    checkout: { customerId: ADWOA },
  });
  expect(router.replace).toHaveBeenLastCalledWith('/stop-hub?action=collect');
  await beginCustomerVisit(ADWOA);
  expect(await getActiveVisit(storeId, YAW)).toMatchObject({ id: visit?.id });
  // One prompt for two calls: the second finds the visit open at the same customer and returns it
  // before the gate is reached.
  expect(asked).toEqual(['Start day first']);
});

test('without a position the open visit stays; a retry with one moves on, and leaves the last shop’s cart behind', async () => {
  await beginCustomerVisit(ADWOA);
  const first = (await getActiveVisit(storeId, YAW))?.id as string;
  // A mark on the old cart; it must be gone once the next shop's visit is open.
  useCartStore.setState({ saleId: 'rung-up-for-adwoa' });
  requestStillAtStopAsk(useCartStore.getState().activeVisit as CartActiveVisit);
  loseFix();
  // Agrees to end the current visit but declines to retry, so the replacement is given up after
  // the failed try.
  answer = (title) => title !== 'GPS required';
  await beginCustomerVisit(EFUA);
  // The first entry is dropped because it is the start of the day, asked for the first visit.
  expect(asked.slice(1)).toEqual(['End current visit?', 'GPS required']);
  expect(useCartStore.getState().activeVisit?.visitId).toBe(first);

  // The position is off while the first question is answered and comes back only at the GPS
  // prompt. So the first try fails and the retry succeeds, within one call.
  answer = (title) => {
    hasFix = title === 'GPS required';
    return true;
  };
  await beginCustomerVisit(EFUA);
  expect(await getRow('agent_visits', first)).toMatchObject({ status: 'ended' });
  expect(useCartStore.getState()).toMatchObject({ saleId: null, activeVisit: { customerId: EFUA } });
  // The question left pending for the old stop must not come up at the new one.
  expect(consumeStillAtStopAsk()).toBe(false);
});

test('a rep who would rather finish the sale in the cart stays at the visit', async () => {
  await beginCustomerVisit(ADWOA);
  // One item is enough: the cart question is asked only when a visit is open and the cart is not
  // empty.
  useCartStore.setState({ items: [{ product_id: 'rice' } as CartItem] });
  answer = (title) => title !== 'A sale is open';
  await beginCustomerVisit(EFUA);
  expect(await getActiveVisit(storeId, YAW)).toMatchObject({ customer_id: ADWOA });
  expect(useCartStore.getState().items).toHaveLength(1);
});

test("force-ending one's own day does not empty an open cart unasked", async () => {
  await beginCustomerVisit(ADWOA);
  useCartStore.setState({ items: [{ product_id: 'rice' } as CartItem] });
  const day = (await findOpenDutySession(storeId, YAW)) as AgentDutySession;
  // Refuses only the loss of the cart; the other questions get a yes, so it is this answer that
  // keeps the day open.
  answer = (title) => title !== 'A sale is open';
  await forceEndDay(day, YAW);
  expect(useCartStore.getState().items).toHaveLength(1);
  expect(await findOpenDutySession(storeId, YAW)).toMatchObject({ id: day.id });

  // The same call with a yes throughout closes the day and empties the cart, which shows that the
  // refusal alone held it back.
  answer = () => true;
  await forceEndDay(day, YAW);
  expect(useCartStore.getState()).toMatchObject({ items: [], activeVisit: null });
  expect(await findOpenDutySession(storeId, YAW)).toBeNull();
});

test('an action at a visit that has ended meanwhile goes to the new one', async () => {
  await beginCustomerVisit(ADWOA);
  const shown = (await getActiveVisit(storeId, YAW)) as AgentVisit;
  // Ended through the service and not the screen, so `shown` still looks active, as it would on a
  // page left open.
  await endVisit({ visitId: shown.id, storeId, agentUserId: YAW });
  const current = await visitForAction(shown, 'van_sale');
  expect(current).toMatchObject({ status: 'active', customer_id: ADWOA });
  expect(current?.id).not.toBe(shown.id);
});

test('on the morning after a forgotten day, an action starts the new one first', async () => {
  await beginCustomerVisit(ADWOA);
  const shown = (await getActiveVisit(storeId, YAW)) as AgentVisit;
  // Day and visit are both moved back by a day, so neither belongs to today.
  const yesterday = toIso(nowMs() - DAY_MS);
  const day = await findOpenDutySession(storeId, YAW);
  await updateRow('agent_duty_sessions', day?.id as string, { checkin_at: yesterday });
  await updateRow('agent_visits', shown.id, { started_at: yesterday });
  // Drops the prompt from setting up, so that only those of the action are compared.
  asked = [];
  expect(await visitForAction(shown, 'collect')).toMatchObject({ status: 'active', customer_id: ADWOA });
  // The second question shows that the old visit no longer counts as open, even though it was
  // never ended by hand.
  expect(asked).toEqual(['Start day first', 'Begin visit first']);
});

test.each<[string, RemoteVan | 'ask', string[]]>([
  ['the cloud, as the screen knows it', null, ['No Van Inventory']],
  ['the cloud, when asked', 'ask', ['No Van Inventory']],
  ['nobody: an old answer holds no longer than the network', null, ['Start day first']],
])('whether a rep has a van says %s', async (who, remoteVan, notices) => {
  // The row's name sets the network, so renaming a row changes the test. The first and third rows
  // pass the same null: online the cloud is asked and its 404 refuses the rep, offline the
  // device's own copy decides and the day can start.
  setOnline(!who.startsWith('nobody'));
  vi.spyOn(apiClient, 'get').mockRejectedValue(new ApiError('No van', 404));
  await beginCustomerVisit(ADWOA, { remoteVan });
  expect(asked).toEqual(notices);
});

test('no visit begins without a van on the device', async () => {
  const van = (await readMyVan(storeId, YAW)).gate.locationId as string;
  // Marked as deleted on the device, while the phone is offline and cannot ask the cloud. The van
  // is checked before the day, hence no prompt to start one.
  await updateRow('inventory_locations', van, { deleted_at: nowIso() });
  await beginCustomerVisit(ADWOA);
  expect(asked).toEqual(['No Van Inventory']);
});

test('an action without a customer leads to the customers, and does not run', async () => {
  // False although both prompts got a yes: the rep is sent to pick a customer, and the action goes
  // along in the address.
  expect(await ensureFieldActionReady({ action: 'collect' })).toBe(false);
  expect(asked).toEqual(['Start day first', 'Begin visit first']);
  expect(router.push).toHaveBeenCalledWith('/customers?action=collect');
});

test('a visit ends before the phone knows where it is', async () => {
  await beginCustomerVisit(ADWOA);
  const { id = '', start_latitude } = (await getActiveVisit(storeId, YAW)) ?? {};
  // Otherwise the position taken at the start could still be remembered and used for the end.
  loseFix();
  // A position that stays pending until `find` is called, so the order of events is in the test's
  // hands.
  const { promise: position, resolve: find } = Promise.withResolvers<location.CapturedCoordinates>();
  vi.mocked(location.captureCurrentCoordinates).mockReturnValue(position);
  // Resolves while the position is still pending; if ending waited for it, the test would hang
  // here.
  expect(await endVisit({ visitId: id, storeId, agentUserId: YAW })).toMatchObject({ status: 'ended' });
  find({ latitude: 6.8, longitude: -1.6, accuracy: 10 });
  // Polled because the late position is written after endVisit has returned.
  await expect.poll(async () => (await getRow('agent_visits', id))?.end_latitude).toBe(6.8);
  // The late write fills in the end only: the start stays as it was and the visit stays ended.
  expect(await getRow('agent_visits', id)).toMatchObject({ start_latitude, status: 'ended' });
});

test('a begin that fails says so', async () => {
  answer = (title) => {
    // 2 * 24 * 60 minutes is two days. The jump comes after the day was started and before the
    // visit begins, so the begin itself fails and not an earlier step.
    if (title === 'Begin visit first') setClock(() => Date.now() + 2 * 24 * 60 * MINUTE_MS);
    return true;
  };
  expect(await ensureFieldActionReady({ customerId: ADWOA })).toBe(false);
  expect(asked.at(-1)).toBe('Begin visit failed');
});
