// Two people may change the same field, one of them without a network. The later change stands, whichever arrives first,
// and whoever loses is told.
import { parseTimeMs } from '#lib/time.ts';
import { fieldWord } from '#lib/trade/field-words.ts';
import { isOutletTable } from '#lib/trade/goods/outlet-tables.ts';
import { asRecord, firstText, isRecord, type JsonRecord, snakeCase } from '#lib/values.ts';
import { entityIdOf } from '../../core/change-log.ts';
import type { Replaced } from '../../core/cloud.ts';
import type { Stored } from '../../core/database.ts';
import { noteLost } from '../../core/edits.ts';
import {
  editedFields,
  type FieldChange,
  fieldChanges,
  isNewsSince,
  noteChanged,
  pairOf,
  wasShown,
  withDeliveryDate,
} from '../../core/field-changes.ts';
import { omit, pick } from '../../core/input.ts';
import { save, storedValues, survivorId } from '../../core/rows.ts';
import { enteredColumns, isTableName, type Row, type TableName, tableOf } from '../../core/tables.ts';
import { lastSyncOf } from '../../devices/syncs.ts';
import { tellLosers, tellOverruled, valueText } from '../../messages/overruled.ts';
import { setBackNotedMs } from '../feed.ts';
import type { LateFields } from './late-edits.ts';
import { editOf, seenVersionOf, UNVERSIONED } from './merging.ts';
import {
  type AuthoredOperation,
  cameBackMerged,
  isChosen,
  isEdit,
  isRemoval,
  queuedMsOf,
  sentIdOf,
} from './operation.ts';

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

/** When somebody has set these, an order's details say. Other steps that go up with them have later times. */
const SET_AT: Partial<Record<string, string>> = {
  confirmed_delivery_at: 'deliveryDateUpdatedAt',
  cashier_id: 'assignedAt',
};

/** When the field was typed, or chosen over the cloud's in Review. Steps that go up as one keep their own times. */
export function madeMsOf(authored: AuthoredOperation, field: string): number {
  const { cloud, entityType, payload, queuedAt, clockAheadMs } = authored;
  const saysWhen = isEdit(authored) || isOutletTable(entityType);
  const chosenAt = asRecord(payload.conflict_hint).resolved_at;
  // The time in the queue only rises, also after the device's clock was set back.
  const setAt = asRecord(payload.metadata)[SET_AT[field] ?? ''];
  const typedAt = firstText(setAt, asRecord(payload.edited_at)[field], saysWhen && payload.updated_at);
  const madeMs = parseTimeMs(firstText(chosenAt, typedAt, queuedAt));
  return Math.min(madeMs === null ? Infinity : madeMs - clockAheadMs, cloud.now());
}

/**
 * After the cloud was set back, its versions count anew, and what is sent again names the old ones: only times tell. That in
 * the queue may be ahead, where the device's clock was set back.
 */
const seenVersionIn = (authored: AuthoredOperation, table: TableName): number | undefined =>
  Math.min(queuedMsOf(authored), madeMsOf(authored, 'updated_at')) <= setBackNotedMs(authored.cloud)
    ? undefined
    : seenVersionOf(authored, table);

interface Changed {
  table: TableName;
  row: StoredRow;
  /** The version that the sender had, if the upload says so. */
  seenVersion: number | undefined;
}

/** What the upload changes. A customer's terms stand in their profile. */
function rowsOf(authored: AuthoredOperation): Changed[] {
  const { cloud, actor, entityType, payload, entityId } = authored;
  // An order repeats what its sale says.
  const isOrder = entityType === 'orders';
  const table = isOrder ? 'sales' : entityType;
  if (!isTableName(table) || editedFields(table).length === 0) return [];
  const [, ...inOutlet] = entityId.split(':');
  const isOutlets = tableOf(table).primaryKey[0] === 'store_id';
  const sentId = sentIdOf(authored, payload);
  const id = survivorId(cloud, table, sentId);
  const row = cloud.db.byKey(table, isOutlets ? [actor.store.id, ...inOutlet] : [id]);
  if (!row) return [];
  const profile = 'profile_id' in row && cloud.db.get('customer_profiles', firstText(row.profile_id));
  // Whoever edits an entry that was merged away has seen nothing of the one that stays.
  const rows: Changed[] = [
    {
      table,
      row: withDeliveryDate(table, row as StoredRow),
      seenVersion: isOrder ? undefined : id === sentId ? seenVersionIn(authored, table) : 0,
    },
  ];
  return profile ? [...rows, { table: 'customer_profiles', row: profile as StoredRow, seenVersion: undefined }] : rows;
}

const isOwn = ({ cloud }: AuthoredOperation, change: FieldChange): boolean => change.device_key === cloud.deviceKey;

/** A change that had reached the device, though not the form that was open there and has typed over it. */
const isTypedOver = ({ payload }: AuthoredOperation, { table, row }: Changed, field: string): boolean => {
  const loaded = asRecord(payload.loaded);
  return field in loaded && !wasShown(table, field, loaded, row[field]);
};

/** What was changed on other devices, or on any, as far as the upload's author may not have heard of it. */
function unheardChanges(authored: AuthoredOperation, changed: Changed, onAnyDevice = false): Map<string, FieldChange> {
  const { table, row, seenVersion } = changed;
  const changes = Object.entries(fieldChanges(authored.cloud, table, entityIdOf(table, row)));
  return new Map(
    changes.flatMap(([field, change]): [string, FieldChange][] => {
      if (!change || (!onAnyDevice && isOwn(authored, change))) return [];
      return change.version > (seenVersion ?? 0) || isTypedOver(authored, changed, field) ? [[field, change]] : [];
    }),
  );
}

/** Some uploads don't say what their author had seen. What their device has asked for since, they had. */
function hadHeard({ cloud, actor }: AuthoredOperation, { seenVersion }: Changed, change: FieldChange): boolean {
  const { heardMs } = lastSyncOf(cloud, actor.store.id);
  return seenVersion === undefined && !(heardMs > 0 && isNewsSince(change, heardMs));
}

/** The fields that the upload sets, a removal aside. */
function sentTo(authored: AuthoredOperation, { table, row }: Changed): StoredRow {
  const named = isEdit(authored) ? pick(authored.payload, editedFields(table)) : authored.payload;
  const confirmed_delivery_at = table === 'sales' && firstText(asRecord(authored.payload.metadata).confirmedDeliveryAt);
  const { changes } = editOf(authored, table, row as Row<typeof table>, named);
  return omit({ ...changes, ...(confirmed_delivery_at && { confirmed_delivery_at }) }, ['deleted_at']) as StoredRow;
}

function clashesIn(authored: AuthoredOperation, changed: Changed): Clash[] {
  const { table, row } = changed;
  // A device that has lost its last writes may send an older change again than its newest.
  const changes = unheardChanges(authored, changed, cameBackMerged(authored) && !isChosen(authored));
  const sent = sentTo(authored, changed);
  return Object.keys(sent).flatMap((field): Clash[] => {
    const [change] = pairOf(field)
      .flatMap((name) => changes.get(name) ?? [])
      .sort((a, b) => b.made_ms - a.made_ms);
    const value = sent[field] ?? null;
    if (!change || value === row[field]) return [];
    // Whose device had heard of the other change has made the later one, whatever the clocks say.
    const isSentLater = madeMsOf(authored, field) >= change.made_ms || change.version <= (changed.seenVersion ?? 0);
    const hadSeen = hadHeard(authored, changed, change) && !isTypedOver(authored, changed, field);
    return isSentLater && (isOwn(authored, change) || hadSeen)
      ? []
      : [{ table, row, field, sent: value, change, isSentLater }];
  });
}

/**
 * What is lost with a record that one person removes while another, who has not heard of it or is not heard of, changes
 * it. A removal stands, whichever came first. Call before the upload is applied.
 */
export function findRemoved(authored: AuthoredOperation): Replaced[] {
  const { cloud, worker, kind } = authored;
  const rows = kind === 'create' ? [] : rowsOf(authored);
  const [changed] = rows;
  if (!changed) return [];
  const { deleted_at = null } = changed.row;
  if (isRemoval(authored) || kind === 'delete') {
    const found = deleted_at ? [] : rows;
    return found.flatMap((each) => {
      const { table, row } = each;
      const won = { ...row, deleted_at: cloud.nowIso() };
      return [...unheardChanges(authored, each)].flatMap(([field, change]) =>
        hadHeard(authored, each, change)
          ? []
          : [{ table, field, lost: row, won, loser: change.user_id, winner: worker.userId }],
      );
    });
  }
  const removal = deleted_at ? unheardChanges(authored, changed).get('deleted_at') : undefined;
  if (!removal) return [];
  return rows.flatMap(({ table, row }) => {
    const sent = pick(editOf(authored, table, row as Row<typeof table>).changes, enteredColumns(table)) as StoredRow;
    return Object.keys(sent)
      .filter((field) => sent[field] !== row[field])
      .map((field) => {
        const lost = { ...row, [field]: sent[field] ?? null, deleted_at: null };
        return { table, field, lost, won: { ...row, deleted_at }, loser: worker.userId, winner: removal.user_id };
      });
  });
}

/** What somebody loses to an edit that a colleague has sent as theirs. Call before the upload is applied. */
export function findOvertaken(authored: AuthoredOperation, late: LateFields): Replaced[] {
  const { userId: loser } = authored.actor;
  const fields = Object.keys(late).filter((field) => late[field] !== loser);
  const rows = fields.length > 0 ? rowsOf(authored) : [];
  return rows.flatMap((changed) => {
    const { table, row } = changed;
    const sent = sentTo(authored, changed);
    return fields
      .filter((field) => field in sent && sent[field] !== row[field])
      .map((field) => ({
        table,
        field,
        lost: { ...row, [field]: sent[field] ?? null },
        won: row,
        loser,
        winner: late[field] ?? null,
      }));
  });
}

const isChange = (authored: AuthoredOperation): boolean =>
  !['create', 'delete'].includes(authored.kind) && !isRemoval(authored);

/** Call before the upload is applied. */
export const findClashes = (authored: AuthoredOperation): Clash[] =>
  isChange(authored) ? rowsOf(authored).flatMap((changed) => clashesIn(authored, changed)) : [];

/** Two people have set one value, and the later of them counts. Call before the upload is applied. */
export function noteSameAgain(authored: AuthoredOperation): void {
  const { cloud } = authored;
  // Edits and listings name only what was changed. A cloud that was set back may have yet to hear of an older change.
  const neverMs = isEdit(authored) || authored.entityType === 'store_products' ? -Infinity : Infinity;
  for (const changed of isChange(authored) ? rowsOf(authored) : []) {
    const { table, row } = changed;
    const [sent, known] = [sentTo(authored, changed), fieldChanges(cloud, table, entityIdOf(table, row))];
    const again = Object.keys(sent).filter(
      (field) => (sent[field] ?? null) === row[field] && madeMsOf(authored, field) > (known[field]?.made_ms ?? neverMs),
    );
    if (again.length === 0) continue;
    noteChanged(cloud, table, save(cloud, table, pick(row, tableOf(table).primaryKey), { touch: true }), again);
  }
}

/** The upload without the fields that were set later elsewhere, which an order's details repeat. */
export function withoutLostFields(authored: AuthoredOperation, clashes: Clash[]): AuthoredOperation {
  const lost = clashes.flatMap(({ isSentLater, field }) => (isSentLater ? [] : pairOf(field)));
  if (lost.length === 0) return authored;
  const payload = omit(authored.payload, lost);
  if (['sales', 'orders'].includes(authored.entityType))
    for (const name of ['metadata', 'source'])
      if (isRecord(payload[name])) {
        const details = payload[name];
        payload[name] = omit(
          details,
          Object.keys(details).filter((key) => lost.includes(snakeCase(key))),
        );
      }
  return { ...authored, payload };
}

/** Each clash has lost somebody a value: the sender, or whoever set the one that stood. */
function replacedBy(
  { cloud, worker }: AuthoredOperation,
  { table, row, field, sent, change, isSentLater }: Clash,
): Replaced {
  const sentRow = { ...row, [field]: sent };
  const [theirs, senders] = [change.user_id, worker.userId];
  return isSentLater
    ? { table, field, lost: row, won: sentRow, loser: theirs, winner: senders, sentBy: cloud.sentBy }
    : { table, field, lost: sentRow, won: row, loser: senders, winner: theirs };
}

/** Call once the upload is applied, with the clashes from before. */
export function settleClashes(authored: AuthoredOperation, clashes: Clash[], lost: Replaced[]): void {
  // The feed must bring the standing value to the sender, who may have had the row already.
  const older = clashes.filter(({ isSentLater }) => !isSentLater);
  for (const [row, ofRow] of Map.groupBy(older, (clash) => clash.row)) {
    const { table } = ofRow[0] as Clash;
    const stands = save(authored.cloud, table, pick(row, tableOf(table).primaryKey), { touch: true }) as StoredRow;
    if (!UNVERSIONED.includes(table) || isEdit(authored)) continue;
    noteLost(authored.cloud, table, stands, Object.fromEntries(ofRow.map(({ field, sent }) => [field, sent])));
  }
  const replaced = clashes.filter(({ row }) => !row.deleted_at).map((clash) => replacedBy(authored, clash));
  tellLosers(authored.cloud, authored.actor.store.id, [...replaced, ...lost]);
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
export function tellNotKept(
  authored: AuthoredOperation,
  { name, created_by }: Row<'customers'>,
  lost: NotKept[],
): void {
  if (lost.length === 0) return;
  const { cloud, actor, worker } = authored;
  const lines = lost.map((each) => {
    const { table, field } = each;
    const [theirs, yours] = [each.kept, each.sent].map((value) =>
      valueText(cloud, actor.store.id, { table, field, row: { [field]: value } }),
    );
    const what = fieldWord(field);
    return `${what.charAt(0).toUpperCase()}${what.slice(1)}: ${theirs ?? 'theirs'}, not ${yours ?? 'yours'}`;
  });
  tellOverruled(cloud, actor.store.id, {
    loser: worker.userId,
    // Whoever typed both, on two devices, hears of it too.
    winner: created_by === worker.userId ? null : created_by,
    subject: `${name} was in the customer book already`,
    body: `Two entries with one phone number are one customer now. What was there first counts:\n${[...new Set(lines)].join('\n')}`,
  });
}
