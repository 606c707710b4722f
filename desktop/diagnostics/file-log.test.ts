/*
 * Exercises the log on a real temporary folder, which both tests share. The second test deletes
 * that folder at its end, so it has to stay last.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { initLog, log } from './file-log.ts';

const folder = mkdtempSync(join(tmpdir(), 'log-'));
const path = join(folder, 'main.log');
// The mock is lifted above the constants, but getPath reads folder only when initLog calls it, and
// by then it is set.
vi.mock('electron', () => ({ app: { getPath: () => folder, getVersion: () => '1.0.0' } }));
// Keeps initLog from adding its crash listeners to the process that runs the tests.
vi.spyOn(process, 'on').mockReturnThis();
initLog();

test('a full log moves aside, and five older ones are kept', () => {
  for (const age of [1, 2, 3, 4, 5]) writeFileSync(`${path}.${age}`, `age ${age}`);
  // One byte short of the limit: 'fits' still goes into this file and fills it, so 'next' starts a
  // new one.
  writeFileSync(path, Buffer.alloc(1_048_575));
  log('info', 'main', 'fits');
  log('warn', 'main', 'next', { a: 1 });

  expect(readdirSync(folder)).toHaveLength(6);
  expect(readFileSync(`${path}.5`, 'utf8')).toBe('age 4');
  expect(readFileSync(`${path}.1`, 'utf8').slice(-5)).toBe('fits\n');
  expect(readFileSync(path, 'utf8')).toMatch(/^\[[\d-]+T[\d:.]+Z\] \[warn\] \[main\] next \{"a":1\}\n$/);
});

test('neither a circular value nor a lost folder makes logging fail', () => {
  const circular: Record<string, unknown> = {};
  circular.self = circular;
  log('error', 'main', circular, new Error('boom'));
  expect(readFileSync(path, 'utf8')).toContain('[object Object] boom\nError: boom\n    at ');

  rmSync(folder, { recursive: true });
  expect(() => log('info', 'main', 'lost')).not.toThrow();
});
