/*
 * Runs four checks over the sources and prints the faults of each with its own advice. The first
 * two look at `src` alone, the last two at the cloud as well.
 */
import { findErrorsByWords } from './errors-by-words.ts';
import { findRoomFaults } from './room-rules.ts';
import { readSources } from './sources.ts';
import { findStagesByName } from './stages-by-name.ts';
import { findUnaskedRights } from './unasked-rights.ts';

const sources = readSources('src/**/*.{ts,tsx}');

/**
 * Sets the exit code instead of ending the process, so that the later checks still run and one run
 * shows all faults.
 */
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
/**
 * The cloud joins here and not earlier, as the rules of the rooms are meant for `src`.
 */
const everywhere = { ...sources, ...readSources('cloud/**/*.ts') };
report(
  findStagesByName(everywhere),
  'Ask with `isBetween`, so that a stage which is put after it later can do the same.',
);
report(
  findUnaskedRights(everywhere).map((right) => `Nothing asks for the right ${right}.`),
  'Ask with `usePermission().can` on the screens, and with `atOutlet` in the routes of the cloud.',
);
