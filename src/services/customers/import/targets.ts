// Which column of a file feeds which field of a customer.
import { headingKey } from '#lib/csv-reader.ts';
import { BOOK_COLUMN_IDS, type BookTarget, bookColumn } from '../book-columns.ts';

interface Target {
  label: string;
  /** The headers it answers to, the best first, as `headingKey` writes them. */
  names: string;
  /** Several columns may feed it. */
  many?: true;
}

/** "Tel. No", "Telephone Number", "Mobile 1" and all the others. */
const PHONE_HEADINGS = 'phone mobile telephone tel cell cellphone mobilephone gsm momo contact whatsapp'
  .split(' ')
  .flatMap((word) => ['', 'number', 'no', 'numbers', 'nos', 'num', '1'].map((ending) => word + ending));

/** In the order in which they get their pick of the columns. */
const TARGETS = {
  name: {
    label: 'Name',
    names:
      'name names customername customersname nameofcustomer fullname fullnames customer clientname client businessname shopname outletname companyname company',
  },
  first_name: { label: 'First name', names: 'firstname givenname forename' },
  last_name: { label: 'Last name', names: 'lastname surname familyname' },
  phone: {
    label: 'Phone',
    names: PHONE_HEADINGS.join(' '),
  },
  country_code: { label: 'Country code', names: 'countrycode dialcode callingcode' },
  email: { label: 'Email', names: 'email emailaddress mail' },
  town: { label: 'Town', names: 'town city towncity citytown' },
  status: { label: 'Status', names: 'status active isactive' },
  latitude: { label: 'Latitude', names: 'latitude lat gpslatitude gpslat' },
  longitude: { label: 'Longitude', names: 'longitude lng lon long gpslongitude gpslng' },
  party_type: { label: 'Type', names: 'type customertype partytype' },
  institution: { label: 'Institution', names: 'institution institutionname employer employername' },
  department: { label: 'Department', names: 'department departmentname branch branchname' },
  business_type: { label: 'Business type', names: 'businesstype' },
  credit_limit: { label: 'Credit limit', names: 'creditlimit' },
  payment_terms: { label: 'Payment terms', names: 'paymentterms paymenttermsdays' },
  institution_id: { label: 'Institution ID', names: 'institutionid employerinstitutionid' },
  department_id: { label: 'Department ID', names: 'departmentid branchid' },
  address: {
    label: 'Address',
    names: 'address address1 addressline1 street streetaddress residentialaddress location',
    many: true,
  },
  address_extra: {
    label: 'Address (extra)',
    names: 'address2 addressline2 digitaladdress gpsaddress landmark area district region',
    many: true,
  },
  notes: { label: 'Notes', names: 'notes note comments comment remarks description', many: true },
  source_ref: {
    label: 'Source reference',
    names: 'customerid customercode id code ref reference accountno',
    many: true,
  },
  alt_phone: {
    label: 'Other phone',
    names: 'altphone alternatephone alternativephone otherphone secondphone phone2 mobile2 tel2 telephone2 contact2',
    many: true,
  },
  plus_code: { label: 'Plus code', names: 'pluscode openlocationcode', many: true },
} satisfies Record<string, Target> & Record<BookTarget, Target>;

export type CustomerImportTarget = keyof typeof TARGETS;

/** One entry a column; null leaves the column out. */
export type CustomerMapping = (CustomerImportTarget | null)[];

/**
 * Only a duplicate names its target and columns, since the other issues concern the mapping as a
 * whole.
 */
type MappingIssue =
  | { kind: 'missing_name' | 'name_conflict' | 'coordinate_pair'; message: string }
  | { kind: 'duplicate_target'; message: string; target: CustomerImportTarget; columns: number[] };

/**
 * Keeps the order in which TARGETS is written, which suggestCustomerMapping relies on: moving an
 * entry there changes which field gets a disputed column.
 */
export const CUSTOMER_IMPORT_TARGETS = Object.keys(TARGETS) as CustomerImportTarget[];

export const customerImportTargetLabel = (target: CustomerImportTarget | null): string =>
  target ? TARGETS[target].label : "Don't import";

/**
 * Tests whether the key is present, not its value, so a target for a single column must leave
 * `many` out altogether.
 */
export const takesManyColumns = (target: CustomerImportTarget): boolean => 'many' in TARGETS[target];

/** By the headers of the export. No other field takes such a column, whatever it answers to. */
const OWNERS = new Map(BOOK_COLUMN_IDS.map(bookColumn).map(({ header, target }) => [headingKey(header), target]));

/**
 * A name that is also a header of the export stays only with the field that owns it there. Names
 * without an owner stay with each field that lists them.
 */
const namesOf = (target: CustomerImportTarget): string[] =>
  TARGETS[target].names.split(' ').filter((name) => (OWNERS.get(name) ?? target) === target);

/**
 * Built from the filtered names, so a line counts as a header by the same words that the mapping
 * then goes by.
 */
const KNOWN_HEADERS = new Set(CUSTOMER_IMPORT_TARGETS.flatMap(namesOf));

/**
 * Counts cells, not fields: a heading that stands twice in the line counts twice.
 */
export const headerScore = (cells: readonly string[]): number =>
  cells.filter((cell) => KNOWN_HEADERS.has(headingKey(cell))).length;

/**
 * Gives a nameless column something to be called by: a blank header at index 0 becomes "Column 1".
 */
export const columnName = (header: string | undefined, index: number): string =>
  header?.trim() || `Column ${index + 1}`;

/**
 * The columns come in the order of the file, whatever the order of the targets. Index 0 is a valid
 * answer, so a column that doesn't match gives an empty list rather than a falsy value.
 */
export const columnsOf = (mapping: CustomerMapping, ...targets: CustomerImportTarget[]): number[] =>
  mapping.flatMap((target, index) => (target && targets.includes(target) ? index : []));

/**
 * Each target in turn takes from the columns still free, so an earlier one can leave a later one
 * with nothing. Headings that no target answers to stay null.
 */
export function suggestCustomerMapping(headers: readonly string[]): CustomerMapping {
  const keys = headers.map(headingKey);
  const mapping: CustomerMapping = headers.map(() => null);
  // Goes by the names first and by the columns second, so a better name beats a column further
  // left. It reads the mapping as it stands at the moment of the call, which is why it is called
  // anew for each target.
  const freeColumns = (names: string[]) =>
    names.flatMap((name) => keys.flatMap((key, index) => (key === name && !mapping[index] ? index : [])));

  for (const target of CUSTOMER_IMPORT_TARGETS) {
    // With a full name found, its parts would only raise the name conflict that
    // validateCustomerMapping reports. They stay unmapped, for the user to choose.
    if ((target === 'first_name' || target === 'last_name') && mapping.includes('name')) continue;
    const columns = freeColumns(namesOf(target));
    // A target for one column gets the best match only; the others stay free for the targets that
    // follow.
    for (const column of takesManyColumns(target) ? columns : columns.slice(0, 1)) mapping[column] = target;
  }
  // Phone columns left over after all targets have chosen. With "Mobile" before "Phone", phone
  // takes the second by its better name, and the first becomes the other phone.
  const sparePhones = freeColumns(namesOf('phone'));
  // The list is in order of names, so the leftmost column has to be picked by its index. Just one
  // is taken, and none if a heading has already led to alt_phone; further phone columns stay out.
  if (sparePhones.length > 0 && !mapping.includes('alt_phone')) mapping[Math.min(...sparePhones)] = 'alt_phone';
  return mapping;
}

/**
 * Checks a mapping whether it was suggested or changed by hand, and collects all issues instead of
 * stopping at the first. An empty list means that it can be used.
 */
export function validateCustomerMapping(mapping: CustomerMapping, headers: readonly string[]): MappingIssue[] {
  const issues: MappingIssue[] = [];
  // One of the two parts is enough to stand for a name.
  const hasNameParts = columnsOf(mapping, 'first_name', 'last_name').length > 0;
  if (!mapping.includes('name') && !hasNameParts) {
    issues.push({ kind: 'missing_name', message: 'Match a column to Name (or First name + Last name).' });
  }
  if (mapping.includes('name') && hasNameParts) {
    issues.push({ kind: 'name_conflict', message: 'Both a full Name and First/Last name are matched. Choose one.' });
  }
  for (const target of CUSTOMER_IMPORT_TARGETS) {
    const columns = columnsOf(mapping, target);
    // Columns are reported by index as well as in the message, so that a caller can point at them.
    if (columns.length < 2 || takesManyColumns(target)) continue;
    const named = columns.map((column) => `"${columnName(headers[column], column)}"`).join(', ');
    const message = `${TARGETS[target].label} is matched to ${columns.length} columns (${named}). Keep one.`;
    issues.push({ kind: 'duplicate_target', message, target, columns });
  }
  // True when exactly one of the two is matched; a latitude without its longitude is no place.
  if (mapping.includes('latitude') !== mapping.includes('longitude')) {
    issues.push({ kind: 'coordinate_pair', message: 'Match both Latitude and Longitude, or neither.' });
  }
  return issues;
}
