/*
 * Declares what three support calls take, answer and refuse: a report from a device, error events,
 * and a probe for the connection. The handlers are joined to these shapes by the same method and
 * path, so a key changed here has to change there too, trailing slash included.
 */
import { anything, type CallShapes, file, leftAlone, mapOf, maybe, note, ONLY_LOCAL, text } from '../contract/words.ts';

export const supportCalls = {
  'POST /support/diagnostic-reports': {
    body: {
      client_report_id: text,
      client_note: note(maybe(text), 'at most 1000 characters'),
      device_id: maybe(text),
      platform: text,
      app_version: maybe(text),
      payload: note(mapOf(anything), 'what the device knows of itself, for whoever helps'),
    },
    reply: { report: { id: text, ticket: note(text, 'such as "DR-1A2B3C4D", which the user reads out') } },
    refuses: { 409: 'This report has come already.' },
  },
  'POST /errors/api/1/envelope/': {
    about: `Plays the server for error reports. ${ONLY_LOCAL}`,
    query: { ...leftAlone({ sentry_key: maybe(text), sentry_version: maybe(text), sentry_client: maybe(text) }) },
    body: note(anything, 'lines of JSON'),
  },
  'GET /online': {
    about: `Says whether the internet is there, with an empty answer. ${ONLY_LOCAL}`,
    reply: file('*/*'),
  },
} satisfies CallShapes;
