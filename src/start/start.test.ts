// @vitest-environment happy-dom
import { globSync, readFileSync } from 'node:fs';
import { beforeEach, expect, test, vi } from 'vitest';

// Hook registries live in modules, so a fresh set keeps one test's wiring out of the next.
beforeEach(() => void vi.resetModules());

async function start() {
  (await import('#tests/device.ts')).resetDevice();
  (await import('./index.ts')).wireApp();
}

test('the app starts with every hook hung', async () => {
  await start();
  const { unhungHooks } = await import('#lib/hooks.ts');
  expect(unhungHooks()).toEqual([]);
});

test('the app does not start without its read-only guard', async () => {
  // These empty functions hang nothing, so the check at the end of wireApp finds the guard
  // missing. doMock works here because start() imports index.ts afterwards.
  vi.doMock('./sync.ts', () => ({ wireSyncEngine() {}, wireOlderSales() {}, wireHealers() {} }));
  await expect(start()).rejects.toThrow(/assertCanMutateOffline/);
  vi.doUnmock('./sync.ts');
});

test('hooks are declared only where the start looks for them', () => {
  const declaring = globSync('src/**/*.{ts,tsx}').filter((file) =>
    /= createHooks\b[<(]/.test(readFileSync(file, 'utf8')),
  );
  // The dot after src matches either path separator.
  expect(declaring.filter((file) => !/^src.(db|platform|services|ui)\b.*[/\\]hooks\.ts$/.test(file))).toEqual([]);
});
