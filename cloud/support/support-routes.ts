/*
 * Takes in reports from devices and error events, and answers the probe for the connection. A
 * diagnostic report needs a member at an outlet and is saved once, while the other two calls are
 * open. Error events are cut out of their envelope, saved one by one, and then trimmed to a fixed
 * number.
 */
import { newSyncUuid } from '#lib/ids.ts';
import { asRecord, firstText, isRecord } from '#lib/values.ts';
import { described, open } from '../core/call.ts';
import { pick, requireText } from '../core/input.ts';
import { conflict, invalid } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import { ANY_MEMBER, atOutlet } from '../members/entries.ts';
import { supportCalls } from './calls.ts';

const KEPT_ERROR_REPORTS = 100;

/** An envelope is lines of JSON: its own header, then a header and a payload for each item. */
function eventsIn(envelope: string) {
  // The lines keep their places, since a payload is known only by the header right above it.
  const lines = envelope.split('\n').map(asRecord);
  return lines.filter((_, index) => index > 1 && lines[index - 1]?.type === 'event');
}

export const supportRoutes = described(supportCalls, {
  'POST /support/diagnostic-reports': atOutlet(ANY_MEMBER, (call) => {
    const { cloud, body } = call;
    const { store, userId } = call.actor;
    const client_report_id = requireText(body, 'client_report_id');
    if (!isRecord(body.payload)) throw invalid('payload', 'The report is empty.');
    // The id comes from the client, so a report that is sent again after a lost answer is refused
    // and not stored twice.
    if (cloud.db.find('diagnostic_reports', { client_report_id })) throw conflict('This report was already received.');
    const id = newSyncUuid();
    save(cloud, 'diagnostic_reports', {
      ...pick(body, ['device_id', 'app_version', 'payload']),
      id,
      client_report_id,
      store_id: store.id,
      user_id: userId,
      platform: requireText(body, 'platform'),
      client_note: firstText(body.client_note) && requireText(body, 'client_note', 1, 1000),
    });
    // The ticket is the start of the row's id: one that begins with 1a2b3c4d is read out as
    // DR-1A2B3C4D.
    return { report: { id, ticket: `DR-${id.slice(0, 8).toUpperCase()}` } };
  }),

  // Plays the error server, for a DSN such as http://key@localhost:8080/api/errors/1.
  'POST /errors/api/1/envelope/': open(({ cloud, body }) => {
    for (const event of eventsIn(firstText(body.text) ?? ''))
      save(cloud, 'error_reports', { id: newSyncUuid(), event });
    // Trimming comes after the inserts, so that the new events count towards the limit and the
    // lowest row numbers go first.
    cloud.db.run(
      `DELETE FROM error_reports
       WHERE rowid NOT IN (SELECT rowid FROM error_reports ORDER BY rowid DESC LIMIT ${KEPT_ERROR_REPORTS})`,
    );
  }),

  'GET /online': open(() => new Response(null, { status: 204 })),
});
