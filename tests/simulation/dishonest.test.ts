/*
 * Runs the dishonest days in a Node process of their own for each mode, and passes only if the
 * whole output is the line reporting no loss.
 */
import { execFile } from 'node:child_process';
import { expect, test } from 'vitest';
import { HANG_MS } from '#tests/patience.ts';

test.each([
  ['do to a sale, and in whatever order', '--deeds', 100],
  ['do while a manager acts on it at his own till', '--till', 30],
  ['send in the weeks around the end of a month', '--weeks', 20],
])('whatever people %s, the shop loses nothing unseen', { timeout: HANG_MS }, async (_, mode, count) => {
  const said = await new Promise((resolve) => {
    // The exit error is ignored, so a failed run shows its output in the comparison.
    execFile('node', ['tests/simulation/dishonest.ts', mode, `--count=${count}`], (_, stdout, stderr) =>
      resolve(stdout + stderr),
    );
  });
  expect(said).toBe(`0 of ${count} days cost the shop something unseen.\n`);
});
