// Sorting rows into ready, needs review and skipped. A row never changes a customer who is there already.

import { PHONE_COLUMNS } from '#db/schema/customer-phones.ts';
import { inOldEncoding, isSumLabel } from '#lib/csv-reader.ts';
import { joinNotes } from '#lib/trade/money/ledger-notes.ts';
import { MAX_NAME_LENGTH, NAME_TOO_LONG_MESSAGE } from '../customer-records.ts';
import type { BusinessTerms, PartyType } from '../types.ts';
import {
  CustomerDuplicateIndex,
  type DuplicateHit,
  describeDuplicate,
  type IndexedCustomer,
  type MatchSource,
  nameMatchKey,
  whoIs,
} from './duplicate-index.ts';
import { BLANK_NAME_REASON, type CustomerTexts, type ImportRow, type ImportWarning } from './import-row.ts';

/**
 * What would be saved for a row. A person is left without a party_type.
 */
export interface ImportRecord extends BusinessTerms, CustomerTexts {
  name: string;
  phone?: string;
  is_active?: boolean;
  latitude?: number;
  longitude?: number;
  party_type?: PartyType;
  /** Of a business client, who stands for it. */
  institution_id?: string;
  employer_institution_id?: string;
  department_id?: string;
}

type Collision = DuplicateHit & { source: MatchSource };

/**
 * A skipped row has a reason but no record, and selectCustomerImportRows relies on that to leave
 * it out. A match is present when the row ran into another customer.
 */
export interface ImportOutcome extends Pick<ImportRow, 'row' | 'original'> {
  name: string;
  status: 'ready' | 'review' | 'skipped';
  warnings: ImportWarning[];
  record?: ImportRecord;
  reason?: string;
  match?: ReturnType<typeof matchOf>;
}

/**
 * An absent set of ids turns its check off, since a missing list can't prove that an id is wrong.
 */
interface Known {
  existing: readonly IndexedCustomer[];
  storeCountry?: string;
  knownInstitutionIds?: ReadonlySet<string>;
  knownDepartmentIds?: ReadonlySet<string>;
  institutions?: readonly Named[];
  departments?: readonly (Named & { institution_id: string | null })[];
}

interface Named {
  id: string;
  name: string;
}

/**
 * "existing" is filled once before the first row; "file" grows as the rows are sorted.
 */
type Indexes = Record<MatchSource, CustomerDuplicateIndex>;

/**
 * The outlet's customers come before the file's own rows, here and in whatever runs over this
 * list, so a clash with a real customer is the one reported.
 */
const SOURCES = ['existing', 'file'] as const;
const CONTACTS = ['phone', 'email'] as const;

/**
 * A match among the file's rows is known by its row number, one at the outlet by its customer id.
 */
function matchOf({ source, kind, candidate: { name, phone, email, id, row } }: Collision) {
  return { source, kind, name, phone: phone ?? null, email: email ?? null, customerId: id, row };
}

/**
 * Gives the first reason not to take the row at all, or undefined. These checks need no index, so
 * they run before any search for duplicates.
 */
function refusalOf(row: ImportRow, known: Known): string | undefined {
  const missing = (what: string, id?: string, ids?: ReadonlySet<string>) =>
    id && ids && !ids.has(id)
      ? `${what} ID is not on this device. Download Institution reference after Sync now.`
      : undefined;
  if (!row.name) return row.skipReason ?? BLANK_NAME_REASON;
  if (row.name.length > MAX_NAME_LENGTH) return NAME_TOO_LONG_MESSAGE;
  return (
    missing('Institution', row.institutionId, known.knownInstitutionIds) ??
    missing('Department', row.departmentId, known.knownDepartmentIds)
  );
}

/** Type and employer. An institution that is not on this device is kept in the notes: the customer is none the less here. */
function partyOf(row: ImportRow, { institutions = [], departments = [] }: Known): Partial<ImportRecord> {
  const isNamed = (name?: string) => (each: Named) => nameMatchKey(each.name) === nameMatchKey(name);
  // A given id wins over a name. The name is compared by its match key, not letter by letter.
  const institution = row.institutionId ?? (row.institution && institutions.find(isNamed(row.institution))?.id);
  // Departments of different institutions may share a name, so a name is looked up within the
  // row's own institution. With no institution found, no department is found by name either.
  const ofInstitution = departments.filter(({ institution_id }) => institution_id === institution);
  const department = row.departmentId ?? (row.department && ofInstitution.find(isNamed(row.department))?.id);
  // Only names that led to no id remain. An unknown "Hope Clinic" with its "Kitchen" ends up in
  // the notes as "Institution: Hope Clinic, Kitchen".
  const unknown = [!institution && row.institution, !department && row.department].filter(Boolean);
  const notes = joinNotes(row.texts.notes, unknown.length > 0 && `Institution: ${unknown.join(', ')}`) || undefined;
  if (row.partyType === 'business') return { notes, party_type: 'business', ...row.terms };
  if (row.partyType === 'institution' && institution)
    return { notes, party_type: 'institution', institution_id: institution };
  // Also reached by a row of type institution whose institution was not found: it goes in without
  // that type, and the notes keep the name.
  return { notes, employer_institution_id: institution || undefined, department_id: department || undefined };
}

function repeatReason({ candidate, source, kind }: Collision): string {
  const who = whoIs(candidate, source);
  const place = kind === 'name_no_contact' ? ' at the same address' : '';
  return source === 'existing'
    ? `Already exists as ${who}${place} — skipped, not merged.`
    : `Repeats ${who}${place || ' in this file'} — skipped.`;
}

/**
 * Lists every clash, the outlet's before the file's and phone before email before bare name.
 * classify reports the first as the conflict, so this order decides which one the user reads
 * about.
 */
function collisionsOf(record: ImportRecord, phoneCell: string, indexes: Indexes): Collision[] {
  return SOURCES.flatMap((source) => {
    const index = indexes[source];
    // Without a usable phone the raw cell is tried together with the name. The comparison by place
    // is made just for rows with neither phone nor email, since a contact says more than an
    // address.
    const found = {
      phone: record.phone
        ? index.findPhone(record.phone, record.party_type)
        : index.findShortenedPhone(record.name, phoneCell),
      email: index.findEmail(record.email),
      name_no_contact: record.phone || record.email ? undefined : index.findBareAtLocation(record),
    };
    return ([...CONTACTS, 'name_no_contact'] as const).flatMap((kind) =>
      found[kind] ? { source, kind, candidate: found[kind] } : [],
    );
  });
}

/**
 * For a clash with somebody of another name: the row keeps its name and loses the contacts that
 * others have. It works on copies, so the record and warnings passed in stay as they were.
 */
function withoutTakenContacts(outcome: ImportOutcome, record: ImportRecord, collisions: Collision[]): ImportOutcome {
  const kept = { ...record };
  const warnings = [...outcome.warnings];
  const lost: string[] = [];
  for (const collision of collisions) {
    const field = collision.kind === 'phone' ? 'phone' : 'email';
    const original = kept[field];
    // The outlet and the file may both have the same phone. The first clash clears it, and the
    // second then finds nothing left to remove or to list twice.
    if (!original) continue;
    // Set to undefined, not deleted: classify spreads this record over the first one, and a
    // missing key would let the taken contact show through again.
    kept[field] = undefined;
    warnings.push({ code: 'contact_removed', message: describeDuplicate(collision, collision.source), original });
    const who = whoIs(collision.candidate, collision.source);
    lost.push(`${field === 'phone' ? 'Phone' : 'Email'} ${original} (also on ${who})`);
  }
  kept.notes = joinNotes(kept.notes, `Not imported: ${lost.join('; ')}`);
  return { ...outcome, status: 'review', record: kept, warnings };
}

/**
 * Runs from the hardest verdict to the mildest: refused, repeated, in conflict, looks like a sum,
 * ready. Rows must come in file order, because each kept customer is added to the file index for
 * the later ones to meet.
 */
function classify(source: ImportRow, known: Known, indexes: Indexes): ImportOutcome {
  const { row, name = '', original, warnings, phone, texts, latitude, longitude } = source;
  // The base for every outcome; the later branches override its status.
  const skipped: ImportOutcome = { row, name, original, warnings, status: 'skipped' };
  const reason = refusalOf(source, known);
  if (reason) return { ...skipped, reason };

  const record: ImportRecord = {
    name,
    phone,
    ...texts,
    latitude,
    longitude,
    is_active: source.isActive,
    ...partyOf(source, known),
  };
  const collisions = collisionsOf(record, original.phone, indexes);
  // The cloud would take one with the phone of somebody who is switched off for them, and switch them on again.
  const same = collisions.find(
    ({ candidate, kind }) =>
      nameMatchKey(candidate.name) === nameMatchKey(name) || (kind === 'phone' && candidate.isSwitchedOff),
  );
  // The row isn't added to the file index, as whoever it repeats can already be found in one.
  if (same) return { ...skipped, reason: repeatReason(same), match: matchOf(same) };

  const [conflict] = collisions;
  if (conflict) {
    const outcome = withoutTakenContacts(skipped, record, collisions);
    // With the contact that it keeps, or a later row could be saved with the same one.
    indexes.file.add({ ...record, ...outcome.record, row });
    return { ...outcome, reason: describeDuplicate(conflict, conflict.source), match: matchOf(conflict) };
  }

  // A phone or an address suggests a real customer who merely has such a name, so the row then
  // goes on as usual.
  if (isSumLabel(name) && !record.phone && !record.address) {
    const reason = `"${name}" looks like the sum under the list, not like a customer.`;
    const warning = { code: 'looks_like_sum', message: reason, original: name };
    return { ...skipped, status: 'review', record, reason, warnings: [...warnings, warning] };
  }

  // A likeness that find reports is no clash of contacts, so it adds a warning and the row stays
  // ready. The outlet's likeness is named before the file's.
  const [namesake] = SOURCES.flatMap((from) => {
    const hit = indexes[from].find(record);
    return hit ? { code: hit.kind, message: describeDuplicate(hit, from), original: name } : [];
  });
  // Has to come after the search above, or the row would be found as its own namesake.
  indexes.file.add({ ...record, row });
  return { ...skipped, status: 'ready', record, warnings: namesake ? [...warnings, namesake] : warnings };
}

/** "K?fi" is Kɔfi where the outlet knows a Kɔfi: a spreadsheet may have saved the list in an encoding without that letter. */
function withLostLetters(rows: readonly ImportRow[], existing: readonly IndexedCustomer[]): readonly ImportRow[] {
  const texts = existing.flatMap(({ name, town, address }) => [name, town, address].filter((text) => text != null));
  // Leads from the damaged spelling to the right one. Texts that the old encoding leaves intact
  // are passed over, and where two share a damaged form the later one wins.
  const whole = new Map(
    texts.filter((text) => inOldEncoding(text) !== text).map((text) => [inOldEncoding(text), text]),
  );
  // The whole cell must equal a damaged spelling; a damaged word inside a longer text is left as
  // it is.
  const restore = <Text extends string | undefined>(text: Text) => whole.get(text ?? '') ?? text;
  if (whole.size === 0) return rows;
  // Makes new rows, and "original" still shows what stood in the file.
  return rows.map((row) => {
    const { town, address } = row.texts;
    return { ...row, name: restore(row.name), texts: { ...row.texts, town: restore(town), address: restore(address) } };
  });
}

export function classifyCustomerImportRows(rows: readonly ImportRow[], known: Known): ImportOutcome[] {
  const indexes = {
    existing: new CustomerDuplicateIndex(known.storeCountry),
    file: new CustomerDuplicateIndex(known.storeCountry),
  };
  // Customers at the outlet are indexed by all of PHONE_COLUMNS, so a row can also clash with
  // somebody's further number.
  for (const customer of known.existing) indexes.existing.add(customer, PHONE_COLUMNS);
  // Letters are restored before the sorting, since a damaged name would not match the customer it
  // belongs to. When two rows share a phone, the earlier one keeps it.
  return withLostLetters(rows, known.existing).map((row) => classify(row, known, indexes));
}

/**
 * "warnings" counts a part of the ready rows, not a fourth group. With 3 ready, 1 of them warned,
 * 1 in review and 1 skipped, the total is 5.
 */
export function summarizeCustomerImport(outcomes: readonly ImportOutcome[]) {
  // groupBy leaves out a status that no row has, hence the empty defaults.
  const { ready = [], review = [], skipped = [] } = Object.groupBy(outcomes, ({ status }) => status);
  return {
    total: outcomes.length,
    ready: ready.length,
    warnings: ready.filter(({ warnings }) => warnings.length > 0).length,
    review: review.length,
    skipped: skipped.length,
  };
}

/**
 * The option lets through every review row with its record, including those that lost a contact.
 * Skipped rows have no record and stay out either way.
 */
export const selectCustomerImportRows = (
  outcomes: readonly ImportOutcome[],
  { includeReviewWithoutConflict = false } = {},
) =>
  outcomes.flatMap(({ row, status, record }) =>
    record && (status === 'ready' || includeReviewWithoutConflict) ? { row, record } : [],
  );
