// What no till ever sends. Whoever has a program of their own may say it to hide something that no rule here asks about, so those who
// run the outlet read of it whatever has come of it.

import type { Cloud } from '../core/cloud.ts';
import { displayName, uploadsOf } from '../members/members.ts';
import { tellOf } from './send.ts';

interface MadeUp {
  store_id: string;
  /** Whose it is said to be. */
  by: string | null;
  line: string;
}

export function tellOfMadeUp(cloud: Cloud, { store_id, by, line }: MadeUp): void {
  const name = displayName(cloud, by);
  tellOf(cloud, {
    store_id,
    by,
    type: 'made_up',
    subject: `Records that no till makes, by ${name}`,
    body: `The app never sends such records, so somebody seems to have used another program. Please ask ${name} about them, and look at what they are about.`,
    at: cloud.nowIso(),
    line,
  });
}

/** Call as a record gives its id to whatever that belongs to: tills draw theirs by lot. */
export function tellOfMadeUpId(cloud: Cloud, kind: string, { id, ...record }: MadeUp & { id: string }): void {
  const sender = uploadsOf(cloud, kind, id)[0]?.sent_by ?? record.by;
  cloud.asSentBy(sender, () => tellOfMadeUp(cloud, record));
}
