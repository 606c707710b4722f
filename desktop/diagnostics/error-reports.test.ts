/*
 * Runs the crash reporting against a fake Sentry client, first without a usable DSN and then with
 * one. The steps share the module's client, so their order matters: the first capture must come
 * before the second start.
 */
import { expect, test, vi } from 'vitest';
import { addMainBreadcrumb, captureMainException, initMainProcessSentry } from './error-reports.ts';

/**
 * Hoisted because vi.mock is lifted above the imports and its factory needs this object.
 */
const sentry = vi.hoisted(() => ({ init: vi.fn(), captureException: vi.fn(), addBreadcrumb: vi.fn(), IPCMode: {} }));
vi.mock('@sentry/electron/main', () => sentry);
vi.mock('electron', () => ({ app: { isPackaged: true, getVersion: () => '1.2.3' } }));

test('reports need a DSN, carry the known tags, and never fail their caller', async () => {
  vi.stubEnv('SENTRY_DSN', ' ');
  await initMainProcessSentry();
  captureMainException('unheard');

  vi.stubEnv('PLATFORM_PUBLIC_SENTRY_DSN', ' https://key@errors.example/errors/1 ');
  await initMainProcessSentry();
  captureMainException('heard', { reason: 'x', exitCode: 0, signal: null });

  expect(sentry.init.mock.calls).toMatchObject([
    [{ dsn: 'https://key@errors.example/errors/1', environment: 'production', release: 'vuno-pos@1.2.3' }],
  ]);
  // 'unheard' is absent, the null signal is dropped, and the exit code 0 survives as the text '0'.
  expect(sentry.captureException.mock.calls).toEqual([['heard', { tags: { reason: 'x', exitCode: '0' } }]]);
  sentry.addBreadcrumb.mockImplementation(() => {
    throw new Error('broken client');
  });
  expect(() => addMainBreadcrumb('renderer-reload')).not.toThrow();
});
