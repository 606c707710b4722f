import { globSync, readFileSync } from 'node:fs';
import { findForgottenHandles } from './db-handles/forgotten.ts';

const files = globSync('src/{db,services,start,features}/**/*.{ts,tsx}', { exclude: ['**/*.test.{ts,tsx}'] });
const faults = findForgottenHandles(
  Object.fromEntries(files.map((file) => [file.replaceAll('\\', '/'), readFileSync(file, 'utf8')])),
);

if (faults.length > 0) {
  console.error(`${faults.join('\n')}

Who has a \`db\` at hand passes it on, to each call that gets to the database. Inside a transaction the call would wait for
the transaction, and that for the call: the till stands still for 12 seconds, and both fail. Where the function takes no
\`db\`, give it a last parameter \`db?: LocalDb\`. What may happen later belongs into \`afterCommit(db, …)\`.
A page follows the tables that are read with the \`db\` of its query. Without it, it goes on showing what was.`);
  process.exitCode = 1;
}
