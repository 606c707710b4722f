import { globSync, readFileSync } from 'node:fs';
import { findErrorsByWords } from './errors-by-words.ts';
import { findRoomFaults } from './room-rules.ts';

const sources = Object.fromEntries(
  globSync('src/**/*.{ts,tsx}').map((file) => [file.replaceAll('\\', '/'), readFileSync(file, 'utf8')]),
);

function report(faults: string[], advice: string): void {
  if (faults.length === 0) return;
  console.error(`${faults.join('\n')}\n\n${advice}\n`);
  process.exitCode = 1;
}

report(
  Object.entries(sources).flatMap(([file, source]) => findRoomFaults(file, source)),
  'The rules, and the order of the rooms, are in scripts/room-rules.ts.',
);
report(
  findErrorsByWords(sources),
  'Throw it with `codedError`, and ask with `hasErrorCode`. Where other clouds send no code, ask for the words after that.',
);
