/*
 * Binds the calls by which a till keeps in step with the cloud to their handlers, each with the
 * check of who may call. Handshake, push, pull and both parts of the snapshot go straight to their
 * own modules; the shorter answers are worked out here. A device can ask the status route whether
 * its place in the feed still holds, and so learn whether it needs a new snapshot. The heartbeat
 * and the upgrade also save what they are told or decide.
 */
import { RUNS_OUTLET } from '#lib/trade/people/rights.ts';
import { firstNumber } from '#lib/values.ts';
import { described, withAccount } from '../core/call.ts';
import { omit, requireText } from '../core/input.ts';
import { conflict } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import { seeDevice } from '../devices/admission.ts';
import { turnFocusMonth } from '../field/focus-products.ts';
import { actorOf, holdsAnyRight, membershipOf } from '../members/access.ts';
import { ANY_MEMBER, atOutlet, fromDevice } from '../members/entries.ts';
import { STORE_PROTOCOL_VERSION } from '../stores/outlets.ts';
import { syncCalls } from './calls.ts';
import { countsOf } from './counts.ts';
import { cursorRefusal, lostPlaceRefusal } from './feed.ts';
import { handshake } from './handshake.ts';
import { pull, readPlace } from './pull.ts';
import { push } from './push/push.ts';
import { restOfSnapshot, snapshot } from './snapshot.ts';

export const syncRoutes = described(syncCalls, {
  'POST /sync/schema-handshake': atOutlet(ANY_MEMBER, handshake),

  'POST /sync/push': fromDevice(ANY_MEMBER, push),

  'POST /sync/pull': fromDevice(ANY_MEMBER, pull),

  'GET /stores/:storeId/bootstrap': atOutlet(ANY_MEMBER, snapshot),

  'GET /stores/:storeId/bootstrap/rest': atOutlet(ANY_MEMBER, restOfSnapshot),

  'GET /stores/:storeId/bootstrap/status': withAccount((call) => {
    const { cloud, query } = call;
    const place = readPlace(query);
    // A mark is told to devices of the outlet alone. By now somebody else may be signed in there.
    const unknown = place.mark ? lostPlaceRefusal(cloud, place) : null;
    // Without a mark there is no membership to check. With one, the caller has to be an active
    // member of the outlet in the path.
    const mayRead =
      !place.mark || membershipOf(cloud, call.params.storeId ?? '', call.caller.userId)?.status === 'active';
    // An unknown mark outranks the cursor. Whoever may not read gets no refusal from the cursor,
    // so the answer is then incremental_ok: true. actorOf runs only once mayRead holds.
    const refusal = unknown ?? (mayRead && holdsAnyRight(actorOf(call)) ? cursorRefusal(cloud, place.cursor) : null);
    return { incremental_ok: !refusal, snapshot_required: !!refusal, reason: refusal?.code ?? null };
  }),

  'GET /sync/counts': atOutlet(ANY_MEMBER, (call) => {
    const { actor } = call;
    // A member without any right gets an empty object, not an error.
    return holdsAnyRight(actor) ? countsOf(call.cloud, actor.store) : {};
  }),

  'POST /sync/health/heartbeat': atOutlet(ANY_MEMBER, (call) => {
    const { actor } = call;
    requireText(call.body, 'device_id');
    const device = seeDevice(call.cloud, actor, call.caller.deviceId);
    // This cloud runs no jobs at night, so the heartbeat is its calendar.
    turnFocusMonth(call.cloud, actor.store.id);
    if (device) save(call.cloud, 'device_details', { id: device.id, health: omit(call.body, ['device_id']) });
  }),

  'POST /stores/:storeId/protocol/upgrade': atOutlet(RUNS_OUTLET, (call) => {
    const { actor } = call;
    // A missing version counts as 0. A newer app passes too, but the outlet is set to this cloud's
    // own version, not to the app's.
    if ((firstNumber(call.body.max_store_protocol_version) ?? 0) < STORE_PROTOCOL_VERSION) {
      throw conflict('Update the app before you upgrade this outlet.');
    }
    save(call.cloud, 'store_settings', { store_id: actor.store.id, store_protocol_version: STORE_PROTOCOL_VERSION });
    return { upgrade_committed: true, store_protocol_version: STORE_PROTOCOL_VERSION };
  }),

  // The figures of a cycle are for a cloud with somebody to watch them; the heartbeat keeps the latest here.
  'POST /logs/mobile-sync': withAccount(({ body }) => void requireText(body, 'event')),
});
