// An edit names what its author changed and the version that they saw, so that it undoes nobody else's change.
import { type Row, type TableName, tableOf } from '#db/schema/index.ts';
import { nowIso } from '#lib/time.ts';
import { isOutletTable } from '#lib/trade/goods/outlet-tables.ts';
import { asRecord, isEqual, isFlagOn, isRecord, type JsonRecord, omit, parseJson, pick } from '#lib/values.ts';

/** What the changed fields said before. It stays on this device. */
export const LOCAL_BEFORE = 'local_before';

/** The same of the details that an edit of an order names, null for those that it did not have. */
export const DETAILS_BEFORE = 'details_before';

/** On a row of an account, or a payment's share: the sale whose void has written it. It stays on this device too. */
export const VOID_OF = 'void_of';

/** What the author's form still showed of the fields that a colleague's change had reached before the save. */
export const LOADED = 'loaded';

/** When each field was changed, where that was before the payload's `updated_at`. The cloud lets the later change stand. */
const EDITED_AT = 'edited_at';

/** Written with every change, whoever makes it. */
const STAMPS = ['version', 'created_at', 'updated_at', 'synced', 'upload_intent'];

/** By these the cloud and the screens know where a record belongs. */
const PLACE = ['store_id', 'product_id', 'uom_id'];

/** An order's details: the keys that an edit names are laid over those that are there. */
const KEYWISE = ['metadata', 'source'];

const CONFLICT_NOTES = ['conflict_hint', 'conflict_resolution', 'merged_from_conflict'];

/** False for whole rows, which an earlier version of the app may have left in the outbox. */
export const isEdit = (payload: unknown): boolean => asRecord(payload).base_version !== undefined;

/** A changed listing or price says what it was before, as an edit does, but names no version. */
export const isOutletChange = (entityType: string, payload: unknown): boolean =>
  isOutletTable(entityType) && LOCAL_BEFORE in asRecord(payload) && !isEdit(payload);

function wireValue(kind: string | undefined, value: unknown): unknown {
  if (kind === 'json' && typeof value === 'string') return parseJson(value) ?? value;
  return kind === 'flag' && value !== null ? isFlagOn(value) : value;
}

/** Columns as they travel: flags as booleans, JSON as what it says. */
export function toWire(table: TableName, columns: object): JsonRecord {
  const specs = tableOf(table).columns;
  const given = Object.entries(columns).filter(([, value]) => value !== undefined);
  return Object.fromEntries(given.map(([name, value]) => [name, wireValue(specs[name]?.spec.kind, value)]));
}

/**
 * Null when the changes change nothing. What they name beyond the table's columns must stand in `before` too. `opened` is
 * the row as the author's form showed it when they began to type: the cloud tells a colleague whose change they replace.
 */
export function editPayload<T extends TableName>(
  table: T,
  before: Row<T>,
  changes: object,
  opened: object = {},
): JsonRecord | null {
  const [stored, given] = [before as JsonRecord, changes as JsonRecord];
  const names = Object.keys(given).filter((name) => given[name] !== undefined && !STAMPS.includes(name));
  const changed = names.filter((name) => !isEqual(given[name], stored[name] ?? null));
  if (changed.length === 0) return null;
  const replaced = changed.filter((name) => !isRecord(given[name]));
  const shown = pick(opened, replaced);
  const unseen = Object.keys(shown).filter((name) => !isEqual(shown[name], stored[name] ?? null));
  const { primaryKey, columns } = tableOf(table);
  const place = PLACE.filter((name) => !columns[name]?.spec.entered);
  return {
    ...pick(stored, [...primaryKey, ...place]),
    ...toWire(table, pick(given, changed)),
    updated_at: given.updated_at ?? nowIso(),
    base_version: stored.version ?? 0,
    ...(unseen.length > 0 && { [LOADED]: toWire(table, pick(shown, unseen)) }),
    [LOCAL_BEFORE]: toWire(table, Object.fromEntries(replaced.map((name) => [name, stored[name] ?? null]))),
  };
}

/** The fields whose value the edit replaces. */
export const replacedFields = (payload: JsonRecord): string[] => Object.keys(asRecord(payload[LOCAL_BEFORE]));

/** The edit without these fields; null when it has no others. */
export function withoutFields(payload: JsonRecord, fields: readonly string[]): JsonRecord | null {
  const left: JsonRecord = { ...omit(payload, fields), [LOCAL_BEFORE]: omit(asRecord(payload[LOCAL_BEFORE]), fields) };
  if (LOADED in left) left[LOADED] = omit(asRecord(left[LOADED]), fields);
  return replacedFields(left).length > 0 || KEYWISE.some((name) => isRecord(payload[name])) ? left : null;
}

/** A record, or an unsent step of one, with the next step laid over it. */
export function withStep(first: JsonRecord, second: JsonRecord): JsonRecord {
  const details = KEYWISE.filter((name) => isRecord(second[name])).map((name) => [
    name,
    { ...asRecord(first[name]), ...asRecord(second[name]) },
  ]);
  const changes = omit(second, [LOCAL_BEFORE, LOADED, 'base_version', EDITED_AT]);
  return { ...omit(first, [...CONFLICT_NOTES, EDITED_AT]), ...changes, ...Object.fromEntries(details) };
}

/** The fields of the first step that the second leaves alone keep the time at which they were changed. */
function editTimes(first: JsonRecord, second: JsonRecord): JsonRecord {
  const chosenAt = asRecord(first.conflict_hint).resolved_at;
  const earlier = { ...asRecord(first[EDITED_AT]), ...asRecord(second[EDITED_AT]) };
  const kept = replacedFields(first).filter((name) => !replacedFields(second).includes(name));
  const times = Object.fromEntries(kept.map((name) => [name, chosenAt ?? earlier[name] ?? first.updated_at]));
  return kept.length > 0 ? { [EDITED_AT]: times } : {};
}

/** Two steps of one record as one. Null when the second takes the first back. `earlier`: what steps before them have yet to send. */
export function joinEdits(first: JsonRecord, second: JsonRecord, earlier: JsonRecord = {}): JsonRecord | null {
  const before = { ...asRecord(second[LOCAL_BEFORE]), ...asRecord(first[LOCAL_BEFORE]) };
  const details = { ...asRecord(second[DETAILS_BEFORE]), ...asRecord(first[DETAILS_BEFORE]) };
  const loaded = { ...asRecord(second[LOADED]), ...asRecord(first[LOADED]) };
  const joined: JsonRecord = {
    ...withStep(first, second),
    ...(Object.keys(loaded).length > 0 && { [LOADED]: loaded }),
    ...editTimes(first, second),
    [LOCAL_BEFORE]: before,
    ...(DETAILS_BEFORE in second && { [DETAILS_BEFORE]: details }),
  };
  const takenBack = Object.keys(before).filter((name) => isEqual(joined[name], { ...before, ...earlier }[name]));
  return withoutFields(joined, takenBack);
}
