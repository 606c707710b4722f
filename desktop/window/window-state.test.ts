/*
 * Writes raw text into a state file in a temporary folder, then passes it through loadState and
 * startingBounds against one mocked display of 1920 by 1040.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { loadState, startingBounds } from './window-state.ts';

const folder = mkdtempSync(join(tmpdir(), 'window-'));
afterAll(() => rmSync(folder, { recursive: true }));
// Vitest hoists this call above the imports, so folder is read inside getPath, when a path is
// asked for, and not while the factory runs.
vi.mock('electron', () => ({
  app: { getPath: () => folder },
  screen: { getAllDisplays: () => [{ workArea: { x: 0, y: 0, width: 1920, height: 1040 } }] },
}));

const size = { width: 1366, height: 900 };

test.each([
  ['{"x": 10, "y"', size],
  ['null', size],
  ['{"x": 10, "width": "1200", "height": 800}', { width: 1366, height: 800 }],
  ['{"x": -40, "y": 0}', { x: -40, y: 0, ...size }],
  ['{"x": -60, "y": 0}', size],
  ['{"x": 1920, "y": 0, "width": 1100}', { width: 1100, height: 900 }],
])('%s opens the window at %o', (text, bounds) => {
  writeFileSync(join(folder, 'window-state.json'), text);
  expect(startingBounds(loadState())).toEqual(bounds);
});
