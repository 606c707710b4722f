import { globSync, readFileSync } from 'node:fs';
import { findRoomFaults } from './room-rules.ts';

const faults = globSync('src/**/*.{ts,tsx}').flatMap((file) =>
  findRoomFaults(file.replaceAll('\\', '/'), readFileSync(file, 'utf8')),
);

if (faults.length > 0) {
  console.error(`${faults.join('\n')}\n\nThe rules, and the order of the rooms, are in scripts/room-rules.ts.`);
  process.exitCode = 1;
}
