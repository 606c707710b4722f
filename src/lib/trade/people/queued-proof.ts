// A till proves whose change it sends. As somebody signs out there, the proof of each change that still waits is narrowed to that
// one, in its own words: whoever finds it can write nothing else in their name.

import { asRecord, omit } from '../../values.ts';

/** How it meets what the cloud has by now is added to it later, whoever is signed in. */
const ADDED_LATER = ['base_version', 'version', 'conflict_hint', 'conflict_resolution'];

interface Queued {
  entity_type?: unknown;
  entity_id?: unknown;
  operation?: unknown;
  payload?: unknown;
  queued_at?: unknown;
}

/** As it is sent. Whoever sends it again from Review gives it another id, and a new time beside the one at which it was made. */
export const queuedWords = ({ entity_type, entity_id, operation, payload, queued_at }: Queued): string =>
  JSON.stringify([entity_type, entity_id, operation, omit(asRecord(payload), ADDED_LATER), queued_at]);

/** Holds for this one thing alone. Nobody can make the whole token of it again, nor one for anything else. */
export function narrowed(token: string, thing: string, digest: (text: string) => string): string {
  const end = token.lastIndexOf('.') + 1;
  return token.slice(0, end) + digest(`${thing}:${token.slice(end)}`);
}

export const isNarrowed = (token: string): boolean => /\.[0-9a-f]{64}$/.test(token);
