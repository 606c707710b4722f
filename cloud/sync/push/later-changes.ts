// Two people may change the same field, one of them without a network. The later change stands, whichever arrives first,
// and whoever loses is told.
import { formatCurrency, knownCurrency } from '#lib/money.ts';
import { parseTimeMs } from '#lib/time.ts';
import { fieldWord } from '#lib/trade/field-words.ts';
import { asRecord, firstNumber, firstText, type JsonRecord } from '#lib/values.ts';
import { entityIdOf } from '../../core/change-log.ts';
import type { Cloud } from '../../core/cloud.ts';
import type { Stored } from '../../core/database.ts';
import { type FieldChange, fieldChanges } from '../../core/field-changes.ts';
import { omit, pick } from '../../core/input.ts';
import { save, storedValues, survivorId } from '../../core/rows.ts';
import { enteredColumns, isTableName, type Row, type TableName, tableOf } from '../../core/tables.ts';
import { lastSyncOf } from '../../devices/syncs.ts';
import { activeMemberships, membershipOf } from '../../members/access.ts';
import { displayName } from '../../members/members.ts';
import { sendMessage } from '../../messages/send.ts';
import { editOf, seenVersionOf } from './merging.ts';
import { isEdit, isRemoval, type Work } from './operation.ts';

type StoredRow = Record<string, Stored>;

/** A field that somebody else has changed on another device, which the sender had not heard of. */
export interface Clash {
  table: TableName;
  row: StoredRow;
  field: string;
  sent: Stored;
  change: FieldChange;
  isSentLater: boolean;
}

/** One thing in two columns. */
const PAIRS = [
  ['discount_price_cents', 'discount_percentage'],
  ['latitude', 'longitude'],
];

const pairOf = (field: string): string[] => PAIRS.find((pair) => pair.includes(field)) ?? [field];

/** When the field was typed, or chosen over the cloud's in Review. Steps that go up as one keep their own times. */
export function madeMsOf(work: Work, field: string): number {
  const { cloud, payload, queuedAt, clockAheadMs } = work;
  const chosenAt = asRecord(payload.conflict_hint).resolved_at;
  // The time in the queue only rises, also after the device's clock was set back.
  const typedAt = firstText(asRecord(payload.edited_at)[field], isEdit(work) && payload.updated_at);
  const madeMs = parseTimeMs(firstText(chosenAt, typedAt, queuedAt));
  return Math.min(madeMs === null ? Infinity : madeMs - clockAheadMs, cloud.now());
}

interface Changed {
  table: TableName;
  row: StoredRow;
  /** The version that the sender had, if the upload says so. */
  seenVersion: number | undefined;
}

/** What the upload changes. A customer's terms stand in their profile. */
function rowsOf(work: Work): Changed[] {
  const { cloud, actor, entityType: table, payload, entityId } = work;
  if (!isTableName(table)) return [];
  const [, ...inOutlet] = entityId.split(':');
  const isOutlets = tableOf(table).primaryKey[0] === 'store_id';
  const sentId = firstText(payload.id, entityId.split(':').at(-1));
  const id = survivorId(cloud, sentId);
  const row = cloud.db.byKey(table, isOutlets ? [actor.store.id, ...inOutlet] : [id]);
  if (!row) return [];
  const profile = 'profile_id' in row && isEdit(work) && cloud.db.get('customer_profiles', firstText(row.profile_id));
  // Whoever edits an entry that was merged away has seen nothing of the one that stays.
  const rows: Changed[] = [
    { table, row: row as StoredRow, seenVersion: id === sentId ? seenVersionOf(work, table) : 0 },
  ];
  return profile ? [...rows, { table: 'customer_profiles', row: profile as StoredRow, seenVersion: undefined }] : rows;
}

function clashesIn(work: Work, { table, row, seenVersion }: Changed): Clash[] {
  const { cloud, actor } = work;
  const { heardMs } = lastSyncOf(cloud, actor.store.id);
  const changes = fieldChanges(cloud, table, entityIdOf(table, row));
  const isUnheard = ({ device_key, version }: FieldChange) =>
    device_key !== cloud.deviceKey && version > (seenVersion ?? 0);
  const sent = editOf(work, table, row as Row<typeof table>).changes;
  return Object.keys(sent).flatMap((field): Clash[] => {
    const [change] = pairOf(field)
      .flatMap((name) => changes[name] ?? [])
      .filter(isUnheard)
      .sort((a, b) => b.made_ms - a.made_ms);
    const value = sent[field] ?? null;
    if (!change || value === row[field]) return [];
    const isSentLater = madeMsOf(work, field) >= change.made_ms;
    // Some uploads don't say what their author had seen. What their device has asked for since, they had.
    const isNext = isSentLater && seenVersion === undefined && !(heardMs > 0 && change.made_ms > heardMs);
    return isNext ? [] : [{ table, row, field, sent: value, change, isSentLater }];
  });
}

/** Call before the upload is applied. */
export function findClashes(work: Work): Clash[] {
  if (['create', 'delete'].includes(work.kind) || isRemoval(work)) return [];
  return rowsOf(work).flatMap((changed) => clashesIn(work, changed));
}

/** The upload without the fields that were set later elsewhere. */
export function withoutLostFields(work: Work, clashes: Clash[]): Work {
  const lost = clashes.filter(({ isSentLater }) => !isSentLater);
  return lost.length > 0
    ? {
        ...work,
        payload: omit(
          work.payload,
          lost.flatMap(({ field }) => pairOf(field)),
        ),
      }
    : work;
}

function recordName({ db }: Cloud, { table, row }: Clash): string {
  if (table === 'store_settings') return `The settings of ${db.get('stores', String(row.store_id))?.name}`;
  return firstText(row.name, row.display_name, db.get('products', firstText(row.product_id))?.name) ?? 'Something';
}

/** Null for what says nothing to people, such as an id. */
function valueText(
  cloud: Cloud,
  storeId: string,
  { table, field }: Pick<Clash, 'table' | 'field'>,
  value: Stored,
): string | null {
  const kind = tableOf(table).columns[field]?.spec.kind;
  if (value === null || kind === 'flag' || kind === 'json' || field.endsWith('_id') || pairOf(field).length > 1)
    return null;
  if (kind !== 'cents') return `“${value}”`;
  return formatCurrency(firstNumber(value) ?? 0, knownCurrency(cloud.db.get('stores', storeId)?.currency_code));
}

function sentenceOf(cloud: Cloud, storeId: string, winner: string, clash: Clash): string {
  const { field, row, sent, isSentLater } = clash;
  const [lost, won] = isSentLater ? [row[field], sent] : [sent, row[field]];
  const [yours, theirs] = [lost, won].map((value) => valueText(cloud, storeId, clash, value ?? null));
  const you = yours ? `set the ${fieldWord(field)} to ${yours}` : `changed the ${fieldWord(field)}`;
  return `You ${you}. ${winner} ${theirs ? `set it to ${theirs}` : 'changed it'} after that, and this is what counts.`;
}

interface Overruled {
  loser: string | null;
  winner: string | null;
  subject: string;
  body: string;
}

/** In the inbox that the loser reads at this outlet, or else at another of theirs. */
export function tellOverruled({ cloud, actor }: Work, { loser, winner, subject, body }: Overruled): void {
  const memberOf = (userId: string) =>
    membershipOf(cloud, actor.store.id, userId) ?? activeMemberships(cloud, userId)[0];
  const member = loser && loser !== winner && memberOf(loser);
  if (!member) return;
  const content = {
    store_id: member.store_id,
    sender_member_id: (winner && memberOf(winner)?.id) || member.id,
    type: 'overruled_change',
    subject,
    body,
    priority: 'normal',
  };
  sendMessage(cloud, content, [member]);
}

function tellLosers(work: Work, clashes: Clash[]): void {
  const { cloud, actor } = work;
  const storeId = actor.store.id;
  const told = clashes.map((clash) => {
    const [loser, winner] = [actor.userId, clash.change.user_id];
    return clash.isSentLater ? { clash, loser: winner, winner: loser } : { clash, loser, winner };
  });
  for (const ofTwo of Map.groupBy(told, ({ loser, winner }) => `${loser} ${winner}`).values()) {
    const [{ clash, loser, winner }] = ofTwo as [(typeof told)[number]];
    const sentences = ofTwo.map(({ clash }) => sentenceOf(cloud, storeId, displayName(cloud, winner), clash));
    const subject = `${recordName(cloud, clash)}: a later change counts`;
    tellOverruled(work, { loser, winner, subject, body: [...new Set(sentences)].join('\n') });
  }
}

/** Call once the upload is applied, with the clashes from before. */
export function settleClashes(work: Work, clashes: Clash[]): void {
  // The feed must bring the standing value to the sender, who may have had the row already.
  for (const { table, row, isSentLater } of clashes)
    if (!isSentLater) save(work.cloud, table, pick(row, tableOf(table).primaryKey), { touch: true });
  tellLosers(work, clashes);
}

type NotKept = Pick<Clash, 'table' | 'field' | 'sent'> & { kept: Stored };

/** What people typed otherwise than the row has it, which keeps what it has. */
export function notKept(table: TableName, row: object | undefined, typed: JsonRecord): NotKept[] {
  const sent = storedValues(table, pick(typed, enteredColumns(table)));
  return Object.entries((row ?? {}) as StoredRow).flatMap(([field, kept]) => {
    const value = sent[field] ?? null;
    return [value, kept].some((each) => each === null || each === '') || value === kept
      ? []
      : [{ table, field, sent: value, kept }];
  });
}

/** Two people added one customer, and the first entry stands. */
export function tellNotKept(work: Work, { name, created_by }: Row<'customers'>, lost: NotKept[]): void {
  if (lost.length === 0) return;
  const { cloud, actor } = work;
  const lines = lost.map((each) => {
    const [theirs, yours] = [each.kept, each.sent].map((value) => valueText(cloud, actor.store.id, each, value));
    const what = fieldWord(each.field);
    return `${what.charAt(0).toUpperCase()}${what.slice(1)}: ${theirs ?? 'theirs'}, not ${yours ?? 'yours'}`;
  });
  tellOverruled(work, {
    loser: actor.userId,
    // Whoever typed both, on two devices, hears of it too.
    winner: created_by === actor.userId ? null : created_by,
    subject: `${name} was in the customer book already`,
    body: `Two entries with one phone number are one customer now. What was there first counts:\n${[...new Set(lines)].join('\n')}`,
  });
}
