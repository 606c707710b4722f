/*
 * Lets an outlet's closure be read, asked for and withdrawn. The closure is a value inside the
 * outlet's outlet_details row, so asking to close only records the confirmation, the removal date
 * and the time of asking. Both changes go through the same check of name and reason first, and
 * withdrawing also needs a closure to be there.
 */
import { ALL_RIGHTS } from '#lib/trade/people/rights.ts';
import { firstText, parseJson } from '#lib/values.ts';
import { type Call, described } from '../core/call.ts';
import { requireText } from '../core/input.ts';
import { conflict, invalid } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import { atOutlet, type WorkCall } from '../members/entries.ts';
import { closureCalls } from './calls.ts';

/**
 * Ends in null rather than undefined, because JSON would drop an undefined closure from the reply.
 */
const closureOf = ({ cloud }: Call, id: string) => parseJson(cloud.db.get('outlet_details', id)?.closure) ?? null;

/** The owner has typed the outlet's name, and why. */
function confirmed(call: WorkCall) {
  const { id, name } = call.actor.store;
  const typed_store_name = requireText(call.body, 'typed_store_name');
  if (typed_store_name.toLowerCase() !== name.trim().toLowerCase()) {
    throw invalid('typed_store_name', "Type the outlet's name to confirm.");
  }
  return { id, typed_store_name, reason: requireText(call.body, 'reason', 8) };
}

export const closureRoutes = described(closureCalls, {
  'GET /stores/:storeId/closure': atOutlet(['settings:read', 'settings:update'], (call) => ({
    closure: closureOf(call, call.actor.store.id),
  })),

  'POST /stores/:storeId/close': atOutlet(ALL_RIGHTS, (call) => {
    const { id, ...confirmation } = confirmed(call);
    const remove_by = firstText(call.body.remove_by) ?? '';
    const requested_at = call.cloud.nowIso();
    // The 31st of February parses too, as a day in March.
    const isMidnight = remove_by.endsWith('T00:00:00.000Z') && new Date(remove_by).toJSON() === remove_by;
    // Both sides are ISO text, so comparing strings compares dates. For today,
    // "2030-03-10T00:00:00.000Z" is longer than "2030-03-10" and so not below it, which lets today
    // through.
    if (!isMidnight || remove_by < requested_at.slice(0, 10)) {
      throw invalid('remove_by', 'Choose a real date, today or later.');
    }
    const closure = { ...confirmation, remove_by, requested_at };
    save(call.cloud, 'outlet_details', { id, closure });
    return { closure };
  }),

  'DELETE /stores/:storeId/close': atOutlet(ALL_RIGHTS, (call) => {
    const { id } = confirmed(call);
    if (!closureOf(call, id)) throw conflict('This outlet is not closing.');
    // The row stays, since it also holds the outlet's catalog_listing_mode.
    save(call.cloud, 'outlet_details', { id, closure: null });
    return { closure: null };
  }),
});
