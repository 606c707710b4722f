// A till that had no network for weeks brings something of every kind for each day, and people read a line a day.

import { formatStoreDate } from '#lib/calendar/store-instants.ts';
import type { Cloud } from '../core/cloud.ts';
import { findDevice } from '../devices/admission.ts';
import { displayName } from '../members/members.ts';
import { creditInWords, type InWords, moneyInWords, pricesInWords, takersOf, tellLines } from './earlier-figures.ts';
import { addedPayInWords } from './earlier-pay.ts';
import type { Gathered } from './gathered.ts';

/**
 * Turns gathered news of past days into one message with a line per day. News is grouped by day,
 * then by kind, and these functions put each kind into words, in this key order.
 */
const IN_WORDS: Record<string, InWords> = {
  earlier_cash: moneyInWords,
  earlier_credit: creditInWords,
  earlier_prices: pricesInWords,
  earlier_pay: addedPayInWords,
};

/** Each line says by whom, and from which till. */
function tellOfEarlierDays(cloud: Cloud, { store, by: sender, about, news }: Gathered): void {
  const till = findDevice(cloud, store.id, about)?.device_name;
  const from = [displayName(cloud, sender), till].filter(Boolean).join(', ');
  // The outlet's own timezone decides the day, as it does in `figureId`.
  const days = Map.groupBy(news, ({ at }) => formatStoreDate(at, store.timezone));
  const lines = [...days].flatMap(([day, sent]) => {
    const byKind = Map.groupBy(sent, ({ kind }) => kind);
    // A kind without news that day gets an empty list and must answer with no words.
    const said = Object.entries(IN_WORDS).flatMap(([kind, inWords]) =>
      inWords(cloud, byKind.get(kind) ?? [], store.currency_code),
    );
    const takers = takersOf(cloud, store, byKind.get('earlier_cash') ?? []);
    // Takers are named only if the sender is not among them: Bob's cash sent by Ann reads "Bob;
    // sent by Ann", but cash of both names Ann alone.
    const others = takers.includes(sender) ? [] : takers.map((id) => displayName(cloud, id));
    const by = others.length > 0 ? `${others.join(', ')}; sent by ${from}` : from;
    return said.length > 0 ? [`${day}: ${said.join('; ')} (${by})`] : [];
  });
  tellLines(cloud, store, sender, lines);
}

export const EARLIER_DAYS = Object.fromEntries(Object.keys(IN_WORDS).map((kind) => [kind, tellOfEarlierDays]));
