// Prepares the program's SQL against the tables of the device and of the cloud, and finds what would read a device's whole
// history.
import { globSync, readFileSync } from 'node:fs';
import { registerHooks } from 'node:module';
import { DatabaseSync } from 'node:sqlite';
import { pathToFileURL } from 'node:url';
import { TABLE_NAMES, tableOf } from '#db/schema/index.ts';
import { createIndexSql, LOCAL_DB_SCHEMA } from '#db/schema/sql.ts';
import { STATISTICS } from '#db/schema/statistics.ts';
import { SCHEMA_SQL } from '../cloud/core/tables.ts';
import { hasSql, noteTexts } from './sql/find-texts.ts';
import { findSqlFaults, type NotedTexts } from './sql/sql-faults.ts';
import { wideReadCheck } from './sql/wide-reads.ts';

const root = pathToFileURL(`${process.cwd()}/`).href;
const noted: NotedTexts[] = [];
Object.assign(globalThis, { notedTexts: noted });

// A text is made of what its module knows, so each module notes its own when it loads.
registerHooks({
  load(url, context, next) {
    const loaded = next(url, context);
    const file = url.startsWith(root) ? url.slice(root.length) : '';
    if (!/^(?:src|cloud)\/.*\.ts$/.test(file)) return loaded;
    return { ...loaded, source: noteTexts(file, String(loaded.source)) };
  },
});

const files = globSync(['src/**/*.ts', 'cloud/**/*.ts'], { exclude: ['**/*.test.ts', '**/*.test-d.ts'] });
for (const file of files.map((path) => path.replaceAll('\\', '/')).toSorted()) {
  if (hasSql(readFileSync(file, 'utf8'))) await import(root + file);
}

const withTables = (schema: string): DatabaseSync => {
  const db = new DatabaseSync(':memory:');
  db.exec(schema);
  // Makes the table of statistics.
  db.exec('ANALYZE sqlite_schema');
  return db;
};
const device = withTables(LOCAL_DB_SCHEMA);
for (const table of TABLE_NAMES) for (const index of tableOf(table).indexes) device.exec(createIndexSql(table, index));
const putStatistics = device.prepare('INSERT INTO sqlite_stat1 (tbl, idx, stat) VALUES (?, ?, ?)');
for (const { tbl, idx, stat } of STATISTICS) putStatistics.run(tbl, idx, stat);
device.exec('ANALYZE sqlite_schema');
const wideReads = wideReadCheck(device);

// The cloud has all tables of a device too, and shares the SQL of `src/lib`.
const isOfCloud = ({ file }: NotedTexts) => /^(?:cloud|src\/lib)\//.test(file);
const faults = [
  ...findSqlFaults(
    noted.filter((each) => !isOfCloud(each)),
    device,
    wideReads.note,
  ),
  ...findSqlFaults(noted.filter(isOfCloud), withTables(SCHEMA_SQL)),
];
const shared = noted.filter(({ file }) => file.startsWith('src/lib/'));
findSqlFaults(shared, device, wideReads.note);
const wide = wideReads.faults();

if (faults.length > 0) {
  console.error(`${faults.join('\n')}

The columns are declared in src/db/schema/, those of the cloud alone in cloud/core/own-tables.ts. ‹name› is what only a
caller knows. If the text is right, but nothing was found that fits there, say in a comment of its file what may stand there:
// e.g. name = 'products p'`);
}
if (wide.length > 0) {
  console.error(`${wide.join('\n')}

In a shop that is some years old a sale would wait for it. Use an index of src/db/schema/, read in parts (inParts), or say in
scripts/sql/wide-reads.ts why it may be.`);
}
process.exitCode = faults.length + wide.length > 0 ? 1 : 0;
