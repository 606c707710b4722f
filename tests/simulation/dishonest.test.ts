import { execFile } from 'node:child_process';
import { expect, test } from 'vitest';
import { HANG_MS } from '#tests/patience.ts';

test('whatever people do to a sale, and in whatever order, the shop loses nothing unseen', {
  timeout: HANG_MS,
}, async () => {
  const said = await new Promise((resolve) => {
    execFile('node', ['tests/simulation/dishonest.ts', '--deeds'], (_, stdout, stderr) => resolve(stdout + stderr));
  });
  expect(said).toBe('0 of 100 days cost the shop something unseen.\n');
});
