/*
 * Searches the app's database, service, start and feature sources, without their tests, for calls
 * that don't pass on a `db` at hand. What it finds is printed with advice, and the exit code 1
 * marks the run as failed.
 */
import { findForgottenHandles } from './db-handles/forgotten.ts';
import { readSources } from './sources.ts';

const faults = findForgottenHandles(
  readSources('src/{db,services,start,features}/**/*.{ts,tsx}', ['**/*.test.{ts,tsx}']),
);

if (faults.length > 0) {
  console.error(`${faults.join('\n')}

Who has a \`db\` at hand passes it on, to each call that gets to the database. Inside a transaction the call would wait for
the transaction, and that for the call: the till stands still for 12 seconds, and both fail. Where the function takes no
\`db\`, give it a last parameter \`db?: LocalDb\`. What may happen later belongs into \`afterCommit(db, …)\`.
A page follows the tables that are read with the \`db\` of its query. Without it, it goes on showing what was.`);
  process.exitCode = 1;
}
