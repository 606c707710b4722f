/*
 * Short made-up sources are given to findRoomFaults under paths that matter to its rules. The
 * first table holds sources with exactly one fault, the second sources that look similar and must
 * pass.
 */
import { expect, test } from 'vitest';
import { findRoomFaults } from './room-rules.ts';

test.each([
  ['services/outbox/a.ts', "import { b } from '#services/sync/b.ts';", /:1 outbox may not import sync/],
  ['services/auth/x/a.ts', "\nimport type {\n  B,\n} from '../../till/b.ts';", /:4 auth may not import till/],
  ['services/sales/a.ts', "await import('#services/reports/b.ts');", /sales may not import reports/],
  ['services/cloud/a.ts', "export * from '../outbox/b.ts';", /cloud may not import outbox/],
  ['services/attic/a.ts', '', /Give attic its place/],
  ['features/till/a.ts', "import '../../start/till.ts';", /Only main.tsx/],
  ['services/till/a.ts', "import { b } from '../sales/offered.ts';", /imports an offered file/],
  ['features/till/a.tsx', 'const sql = `SELECT id,\n name FROM products`;', /no SQL/],
  ['features/till/a.tsx', "db.run('UPDATE products SET name = ?');", /no SQL/],
  ['features/till/a.tsx', 'new Date(at).toLocaleTimeString()', /lib.calendar/],
])('%s is refused for %j', (file, source, fault) => {
  expect(findRoomFaults(`src/${file}`, source)).toEqual([expect.stringMatching(fault)]);
});

// "./cloud/c.ts" resolves to a folder inside till, so it is not the room cloud. The test file may
// import upwards, and one offered file may use another.
test.each([
  ['services/till/a.ts', "import { b } from '#services/sales/b.ts';\nimport { c } from './cloud/c.ts';"],
  ['services/cloud/a.test.ts', "import { b } from '#services/till/b.ts';"],
  ['services/till/offered.ts', "import { b } from '../sales/offered.ts';"],
  ['features/till/a.tsx', '<p>Select a customer from the list</p>'],
])('%s may hold %j', (file, source) => {
  expect(findRoomFaults(`src/${file}`, source)).toEqual([]);
});
