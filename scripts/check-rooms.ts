import { globSync, readFileSync } from 'node:fs';
import { findErrorsByWords } from './errors-by-words.ts';
import { findRoomFaults } from './room-rules.ts';
import { findStagesByName } from './stages-by-name.ts';
import { findUnaskedRights } from './unasked-rights.ts';

const read = (pattern: string) =>
  Object.fromEntries(globSync(pattern).map((file) => [file.replaceAll('\\', '/'), readFileSync(file, 'utf8')]));

const sources = read('src/**/*.{ts,tsx}');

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
const everywhere = { ...sources, ...read('cloud/**/*.ts') };
report(
  findStagesByName(everywhere),
  'Ask with `isBetween`, so that a stage which is put after it later can do the same.',
);
report(
  findUnaskedRights(everywhere).map((right) => `Nothing asks for the right ${right}.`),
  'Ask with `usePermission().can` on the screens, and with `atOutlet` in the routes of the cloud.',
);
