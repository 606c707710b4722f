// How the routes are made that somebody calls at work: each names its right, and finds the caller at the outlet that it is
// about before it answers.
import { noteWorkplace } from '../auth/sessions.ts';
import type { Call, Route } from '../core/call.ts';
import { type Actor, actorOf, businessActorOf, businessOutletActorOf, senderOf } from './access.ts';
import type { Need } from './rights.ts';

export interface WorkCall extends Call {
  actor: Actor;
}

/**
 * `find` gives the caller at the outlet in question, or refuses. Of several needs any one will do, and none is asked for
 * what `isOwn` says is the caller's.
 */
export const entry =
  (find: (call: Call, ...needs: Need[]) => Actor, isOwn?: (call: WorkCall) => boolean) =>
  (need: Need | readonly Need[], answer: (call: WorkCall) => unknown): Route => {
    const right = [need].flat();
    return {
      right,
      isOwnFree: isOwn !== undefined,
      answer(call) {
        const own = isOwn && { ...call, actor: find(call) };
        const working = own && isOwn(own) ? own : { ...call, actor: find(call, ...right) };
        noteWorkplace(call.cloud, call.caller, working.actor.store.id);
        return answer(working);
      },
    };
  };

/** At the outlet that the call names, else at the caller's current one. */
export const atOutlet = entry(actorOf);

/** From a device that the outlet lets in, also after its user has left. */
export const fromDevice = entry(senderOf);

/** At an outlet of the business in the path. */
export const inBusiness = entry((call, ...needs) => businessActorOf(call, call.params.merchantId, ...needs));

/** At the outlet of a business that the path names. */
export const atBusinessOutlet = entry((call, ...needs) => businessOutletActorOf(call, call.params.outletId, ...needs));

/** Each member may, whatever their job. */
export const ANY_MEMBER: readonly Need[] = [];
