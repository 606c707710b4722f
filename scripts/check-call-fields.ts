/*
 * Fails the run if calls or uploads declare what nothing reads. The cloud's sources, with
 * `src/lib/` beside them, go to the check of call fields; the schemas of the pushed types go to
 * the check of details, along with the sources of both sides. The faults of both are printed as
 * one list.
 */
import { recordSchemas } from '../cloud/contract/words.ts';
import { enteredColumns, type TableName } from '../cloud/core/tables.ts';
import { PUSHED_TYPES } from '../cloud/sync/push/apply.ts';
import { findUnreadDetails } from './call-fields/details.ts';
import { findUnreadFields } from './call-fields/unread.ts';
import { readSources } from './sources.ts';

const LEFT_OUT = ['**/*.test.{ts,tsx}', 'cloud/{testing,demo}/**'];

const [cloud, app] = [readSources('cloud/**/*.ts', LEFT_OUT), readSources('src/**/*.{ts,tsx}', LEFT_OUT)];
const filesOf = (sources: typeof cloud, isMeant: (file: string) => boolean) =>
  Object.fromEntries(Object.entries(sources).filter(([file]) => isMeant(file)));

/**
 * A declaration names its own fields. If these files were searched too, a field could pass as read
 * just by being declared.
 */
const isDeclaration = (file: string) => /\/(calls|details)\.ts$|^cloud\/contract\//.test(file);
const records = recordSchemas();
/**
 * A type without a record of its own goes in with no fields.
 */
const uploads = Object.fromEntries(PUSHED_TYPES.map((type) => [type, records[`pushed_${type}`] ?? {}]));

const faults = [
  ...findUnreadFields({ ...cloud, ...filesOf(app, (file) => file.startsWith('src/lib/')) }, (table) =>
    enteredColumns(table as TableName),
  ),
  ...findUnreadDetails(
    uploads,
    records,
    filesOf({ ...cloud, ...app }, (file) => !isDeclaration(file)),
  ),
];

if (faults.length > 0) {
  console.error(`${faults.join('\n')}

A call declares what nothing reads: whoever sends it is told that it was saved, and nobody ever sees it. Read the field, or
take it out of the declaration. One that clients send and nobody needs here stands there in \`leftAlone({ … })\`.`);
  process.exitCode = 1;
}
