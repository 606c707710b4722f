/*
 * Follows a customer list from raw bytes to queued rows: reading cells, finding the header and
 * phone column, cleaning phones, judging rows against the outlet and the file itself, and saving.
 * Later tests send an export back through the import, so a change to either side can fail here.
 * Customers are put straight into the test database with `upsertRows`; the results are then read
 * from the outcomes, the customer list and the payloads of the outbox. Row numbers in the expected
 * messages are lines of the file, with the header counted.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { withLocalDb } from '#db/connection.ts';
import { upsertRows } from '#db/rows.ts';
import { decodeCsvBytes } from '#lib/csv-reader.ts';
import { omit } from '#lib/values.ts';
import { listOpenQueueItems } from '#services/outbox/queries.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { getCustomersByStore } from '../customer-list.ts';
import { CUSTOMER_TEXTS, OTHER_PHONES } from '../customer-texts.ts';
import { exportCustomersCsv } from '../export.ts';
import { importCustomersCsv, validateCustomersCsv } from '../offered.ts';
import { getOrCreateDefaultCustomer } from '../walk-in.ts';
import { parseCustomerCsvRecords } from './csv-records.ts';
import { customerCsvTemplate } from './mapped-rows.ts';
import { normalizeImportPhone } from './phone.ts';
import { buildCustomerImportReportCsv } from './report.ts';
import { importCustomersBatch } from './save.ts';
import { sniffCustomerCsv } from './sniff.ts';

useTestDatabase();
// `void` throws away what `resetDevice` returns, because Vitest runs a function returned from
// `beforeEach` as a clean-up.
beforeEach(() => void resetDevice());

const names = async () => (await getCustomersByStore({ store_id: 's' })).customers.map(({ name }) => name);

test('cells keep their quotes, line breaks and stray words, and rows their lines', () => {
  expect(parseCustomerCsvRecords('a,  "b,""c"""x\r\n"two\rlines",5" pipe\n\nlast\n', ',')).toEqual({
    records: [
      { line: 1, cells: ['a', 'b,"c"x'] },
      { line: 2, cells: ['two\nlines', '5" pipe'] },
      { line: 4, cells: [''] },
      { line: 5, cells: ['last'] },
    ],
  });
});

test.each([
  [' \n', 'Empty CSV file'],
  ['<!DOCTYPE html><p>', 'web page'],
  [' [{"name":1}]', 'JSON'],
  ['PK\x03\x04\0\0', 'not a CSV file'],
  ['Name\nAma\n"Kofi\nEsi', 'Row 3 opens a quote'],
  ['Colour,Size\nred,2', 'Missing "Name" column'],
])('the file %j is refused', async (text, error) => {
  // A refused file counts as one failure, however many rows it holds.
  expect(await importCustomersCsv('s', text)).toEqual({
    success: 0,
    failed: 1,
    errors: [expect.stringContaining(error)],
  });
});

test('the header is found under titles, by the declared delimiter, in any encoding', () => {
  const text = '\uFEFFsep=;\nOur customers, 2026\n\nFull name;Mobile;Tel;\nAmé, K;1;2;';
  expect(sniffCustomerCsv(decodeCsvBytes(Buffer.from(text, 'utf16le')))).toMatchObject({
    headerRow: 4,
    headers: ['Full name', 'Mobile', 'Tel', 'Column 4'],
    suggestedMapping: ['name', 'phone', 'alt_phone', null],
    samples: [['Amé, K'], ['1'], ['2'], []],
  });
  // In latin1 the é is a single byte that is not valid UTF-8, so the decoder has to fall back to
  // an older encoding.
  expect(decodeCsvBytes(Buffer.from('Amé', 'latin1'))).toBe('Amé');
  expect(sniffCustomerCsv(decodeCsvBytes(Buffer.from('PK\x03\x04\0')))).toEqual({
    error: expect.stringContaining('not a CSV file'),
  });
});

// Headers alone do not settle it. "Contact" loses when its cells hold a name, "Reach on" is chosen
// by its cells, and "Account" is not taken for a phone although its numbers have nine digits.
test.each([
  ['Name,Tel. No\nAma,0244812717', 1],
  ['Name,Telephone Number\nAma,0244812717', 1],
  ['Name,Contact,Mobile Nos\nAma,Kofi,0244812717', 2],
  ['Name,Account,Reach on\nAma,100200300,244812717\nEsi,100200301,024 481 2718 / 0201234567', 2],
  ['Name,Contact,Line\nAma,Kofi,0244812717', 2],
  ['Name,Account\nAma,100200300', -1],
])('in %j the phones stand in column %i', (text, column) => {
  const file = sniffCustomerCsv(text);
  // -1 means that no column was suggested as the phone. If the file was refused, the error object
  // itself is compared, so the failure shows why.
  expect('error' in file ? file : file.suggestedMapping.indexOf('phone')).toBe(column);
});

// The second value is a dial code, and with an empty one local numbers are read as Ghanaian.
// 2.33244812717E+11 still has all twelve digits and can be restored, while 2.33245E+11 has lost
// its last ones and is refused. A number that already starts with 233 keeps its country even when
// +234 is given.
test.each([
  ['024 481 2717', '', '+233244812717'],
  ['244812717', '', '+233244812717'],
  ['+233 0244812717', '', '+233244812717'],
  ['2.33244812717E+11', '', '+233244812717'],
  ['08031234567', '+234', '+2348031234567'],
  ['2348031234567', '', '+2348031234567'],
  ['233244812717', '+234', '+233244812717'],
  ['2.33245E+11', '', 'truncated'],
  ['024481271', '', 'too_short'],
  ['02448127171', '', 'too_long'],
  ['0244000000', '', 'placeholder'],
  ['8031234567', '', 'no_country_code'],
  ['N/A', '', 'not_a_number'],
])('the phone %s (%s) is %s', (raw, country, expected) => {
  const { e164, problem } = normalizeImportPhone(raw, country);
  expect(e164 ?? problem).toBe(expected);
});

test('each bad row says what is wrong, and the good ones are kept', async () => {
  // One customer to match by phone, one with no contact to match by name and town, and one that is
  // switched off.
  await upsertRows('customers', [
    { id: 'k', store_id: 's', name: 'Kofi', phone: '+233244812717' },
    { id: 'b', store_id: 's', name: 'Bare Shop', town: 'Tafo' },
    { id: 'o', store_id: 's', name: 'Old Shop', phone: '+233209999999', is_active: 0 },
  ]);
  // Rows may be shorter than the header; the missing cells count as blank. The header is row 1, so
  // KOFI is row 2 and the Ama with two alternates is row 8.
  const text = `Name,Phone,Phone 2,Email,Town,Lat,Lng,Status
KOFI,0244812717
Esi,0244812717,,esi@x.gh
Abena,,,esi@x.gh
,0201234567
Bare shop,,,,tafo
Bare shop,,,,Suame
Ama,123,0551234567 / 0271234567,a@x.gh; b@x.gh,,"5,6037","-0,187",maybe
Ama,0551234567
Yaw,,,yaw,,6.5,2,closed
New Shop,0209999999`;
  const { outcomes } = await validateCustomersCsv('s', text);
  // Where there is a reason it is shown in place of the warning codes, so codes are only checked
  // for rows without one. Esi has Kofi's phone under another name and goes to review, whereas New
  // Shop has the phone of a switched-off customer and is skipped.
  expect(outcomes.map(({ status, reason, warnings }) => [status, reason ?? warnings.map(({ code }) => code)])).toEqual([
    ['skipped', 'Already exists as existing customer "Kofi" — skipped, not merged.'],
    ['review', 'Phone already used by existing customer "Kofi".'],
    ['review', 'Email already used by row 3 "Esi" in this file.'],
    ['skipped', 'Name is blank.'],
    ['skipped', 'Already exists as existing customer "Bare Shop" at the same address — skipped, not merged.'],
    ['ready', ['name_no_contact']],
    ['ready', ['phone_unusable', 'phone_alternate_used', 'status_unknown']],
    ['skipped', 'Repeats row 8 "Ama" in this file — skipped.'],
    ['ready', ['email_invalid', 'gps_outside_ghana']],
    ['skipped', 'Already exists as existing customer "Old Shop" (switched off) — skipped, not merged.'],
  ]);
  // The shared phone is not saved as a phone but is kept in the notes, so the number is not lost
  // if Esi is taken after all.
  expect(outcomes[1]?.record).toMatchObject({
    phone: undefined,
    notes: 'Not imported: Phone +233244812717 (also on existing customer "Kofi")',
  });
  const report = buildCustomerImportReportCsv(outcomes, { onlyIssues: true });
  expect(report).toContain('"5","Skipped","","","","","Name is');
  // Once only: the reason for a review must not be repeated in the same report as a warning.
  expect(report.match(/Email already used by/g)).toHaveLength(1);

  // Three rows are ready and five are skipped, which count as failed. The two under review count
  // as neither, so the sums do not add up to the ten rows.
  expect(await importCustomersCsv('s', text)).toMatchObject({ success: 3, failed: 5 });
  // In the notes, unless customers have a column for it.
  const [column] = OTHER_PHONES;
  // 123 is unusable, so 0551234567 became the phone and 0271234567 is the one left over. The test
  // holds whether or not customers have a column for it.
  const other = column
    ? { [column]: '+233271234567', notes: 'Other email: b@x.gh' }
    : { notes: 'Other phone: +233271234567 · Other email: b@x.gh' };
  expect((await listOpenQueueItems()).map(({ payload }) => JSON.parse(payload))).toMatchObject([
    { name: 'Bare shop' },
    { latitude: 5.6037, ...other, import_source_row: 8 },
    { name: 'Yaw', is_active: false },
  ]);
  // The template's example row is recognised and left out, so an untouched template imports
  // nobody.
  expect((await validateCustomersCsv('s', customerCsvTemplate())).stats.total).toBe(0);
});

test('a row that cannot be queued leaves nothing behind, and a stop keeps what was saved', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Only the queue entry for B fails. The list of names below then shows that the customer row was
  // undone along with it.
  await withLocalDb((db) =>
    db.exec(`CREATE TRIGGER refuse BEFORE INSERT ON sync_queue WHEN new.payload ->> 'name' = 'B'
      BEGIN SELECT RAISE(ABORT, 'disk says no'); END`),
  );
  const onProgress = vi.fn();
  const records = [...'ABCDE'].map((name) => ({ store_id: 's', name }));
  // True once progress has been reported. With chunks of three, A, B and C are tried, and D and E
  // are counted as not started.
  const shouldStop = () => onProgress.mock.calls.length > 0;
  const batch = await importCustomersBatch(records, {}, { chunkSize: 3, onProgress, shouldStop });
  expect(batch).toMatchObject({ success: 2, failed: 1, notStarted: 2 });
  // The database's own words, "disk says no", do not reach the result.
  expect(batch.results[1]?.error).toBe('Could not save row');
  expect(await names()).toEqual(['A', 'C']);
  expect(await listOpenQueueItems()).toHaveLength(2);
});

test('the export runs no formula and shifts no column, and can be imported elsewhere', async () => {
  const odd = { name: '=SUM("a")', phone: '+233244812717', email: 'a,b@x.gh', credit_balance_cents: -1250 };
  await upsertRows('customers', [{ id: 'k', store_id: 'other', created_at: '2026', ...odd }]);
  const csv = await exportCustomersCsv('other');
  // The apostrophe before the equals sign makes a spreadsheet read the name as text, and the
  // quotes keep the comma of the email inside its cell. -1250 cents are written as -12.50.
  const line = `"'=SUM(""a"")",+233244812717,"a,b@x.gh","",0.00,-12.50,0,,Active,"",2026,`;
  expect(csv.split('\n')[1]?.slice(0, line.length)).toBe(line);
  await importCustomersCsv('s', csv);
  // The import takes the apostrophe off again, so the name is the same as before the export.
  expect(await names()).toEqual([odd.name]);
});

test('a book moves to another outlet by file, with all that was entered', async () => {
  // The outlet must stand outside Ghana for this book: Bola's longitude of 3.3515 lies beyond the
  // eastern bound of 1.5, and her pin would be cleared.
  await upsertRows('stores', [{ id: 's', name: 'Ikeja', country_code: 'NG' }]);
  await upsertRows('institutions', [{ id: 'knust', name: 'KNUST' }]);
  await upsertRows('departments', [{ id: 'law', institution_id: 'knust', name: 'Law, 2nd floor' }]);
  const terms = { business_type: 'Wholesale', credit_limit_cents: 1_250_050, payment_terms_days: 30 };
  await upsertRows('customer_profiles', [{ id: 'ama-ltd', kind: 'business', ...terms }]);
  // Built from `CUSTOMER_TEXTS`, so a text column added there is tested here without further work.
  // The email is set again below, because "Some email" would be refused.
  const texts = Object.fromEntries(
    CUSTOMER_TEXTS.map((column) => [column, column.endsWith('phone') ? '+2348031234569' : `Some ${column}`]),
  );
  // Ama and Ama Ltd share a phone on purpose: a person and a business are looked up under
  // different keys, so neither counts as a duplicate of the other.
  const book = [
    { name: 'Ama', phone: '+2348031234567', email: 'ama@x.ng', address: '1 "Old" Road, Ikeja', town: 'Ìkẹjà' },
    { name: 'Ama & all', phone: '+2348031234568', ...texts, email: 'all@x.ng' },
    { name: 'Ama Ltd', phone: '+2348031234567', party_type: 'business', profile_id: 'ama-ltd', notes: 'Rings\ntwice' },
    { name: 'Bola', latitude: 6.6018, longitude: 3.3515, employer_institution_id: 'knust', department_id: 'law' },
    { name: 'Canteen', party_type: 'institution', institution_id: 'knust', is_active: 0 },
  ];
  await upsertRows(
    'customers',
    book.map((customer, at) => ({ id: `c${at}`, store_id: 'other', ...customer })),
  );
  const csv = await exportCustomersCsv('other');
  expect(await importCustomersCsv('s', csv)).toMatchObject({ success: book.length, failed: 0 });
  // Canteen is switched off and would be missing from the list without `includeInactive`.
  const { customers } = await getCustomersByStore({ store_id: 's', includeInactive: true });
  // `profile_id` is left out of the comparison; the terms behind it are checked in the queued
  // payload below.
  expect(customers).toMatchObject(book.map((customer) => omit(customer, ['profile_id'])));
  const sent = (await listOpenQueueItems()).map(({ payload }) => JSON.parse(payload));
  expect(sent.find(({ kind }) => kind === 'business')).toMatchObject({ name: 'Ama Ltd', ...terms });
  // No header of the template may go unrecognised. A new book column that the sniffer cannot map
  // fails here.
  expect(sniffCustomerCsv(customerCsvTemplate())).toMatchObject({
    suggestedMapping: expect.not.arrayContaining([null]),
  });
});

// Each rewrite spoils the file as a spreadsheet might: lost digits, letters turned into question
// marks, or missing pluses with a byte order mark and an empty last row. "Kɔfi" comes back as
// "K?fi", so the match has to survive that too.
test.each([
  ['as it left', (csv: string) => csv],
  ['with its long numbers shortened', (csv: string) => csv.replaceAll('+233244812717', '2.33245E+11')],
  [
    'from a narrow column, in an old encoding',
    (csv: string) => csv.replaceAll('+233244812717', '2.33E+11').replace(/[ɔƐ]/g, '?'),
  ],
  ['without pluses, by semicolons', (csv: string) => `\uFEFF${csv.replaceAll('+', '').replaceAll(',', ';')}\r\n;;;`],
])('a customer list that comes back %s adds nobody', async (_how, rewritten) => {
  // Kɔfi's number is Ghanaian while the outlet is in Nigeria, so once the plus is gone the
  // outlet's own dial code would give the wrong number.
  await upsertRows('stores', [{ id: 's', name: 'Ikeja', country_code: 'NG' }]);
  await upsertRows('customers', [
    { id: 'a', store_id: 's', name: 'Kɔfi', phone: '+233244812717', address: 'Two\nlines' },
    { id: 'b', store_id: 's', name: 'Bola', phone: '+2348031234567' },
    { id: 'c', store_id: 's', name: '=Corner', town: 'Ɛjisu' },
  ]);
  const { outcomes } = await validateCustomersCsv('s', rewritten(await exportCustomersCsv('s')));
  expect(outcomes.map(({ status }) => status)).toEqual(['skipped', 'skipped', 'skipped']);
});

test('a sum under the list is pointed out, and is still there to be taken', async () => {
  // A bare "Total" goes to review because it may be the sum of the list, but its record is kept
  // for whoever wants it. The one with an address is taken for a customer.
  const { outcomes } = await validateCustomersCsv(
    's',
    'Name,Phone,Address\nAma,0244812717,\nTotal,,\nTotal,,Ring Road',
  );
  expect(outcomes.map(({ status, record }) => [status, record?.name])).toEqual([
    ['ready', 'Ama'],
    ['review', 'Total'],
    ['ready', 'Total'],
  ]);
});

test("another outlet's export brings no second walk-in customer", async () => {
  await Promise.all(['s', 'other'].map((storeId) => getOrCreateDefaultCustomer(storeId)));
  expect(await importCustomersCsv('s', await exportCustomersCsv('other'))).toMatchObject({ success: 0 });
  // The outlet's own walk-in customer is still there, and the other outlet's did not join it.
  expect(await names()).toEqual(['Walk-in Customer']);
});
