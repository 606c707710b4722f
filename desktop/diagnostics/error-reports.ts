/*
 * Sends failures and breadcrumbs of the main process to Sentry, if a DSN is configured. The start
 * looks for the DSN in the environment and then in a settings file beside the built host, and
 * keeps the client once it runs. Until then, or when the start fails, the capture functions do
 * nothing, so callers need not check first.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { app } from 'electron';
import { HOST_FOLDER, IS_DEVELOPMENT } from '../environment.ts';
import { asRecord, asText } from '../values.ts';

type Client = typeof import('@sentry/electron/main');

let client: Client | null = null;

/**
 * A missing or unreadable file counts as no settings, which leaves the environment variables to
 * decide.
 */
function readBuildSettings(): Record<string, unknown> {
  try {
    return asRecord(JSON.parse(readFileSync(join(HOST_FOLDER, 'glitchtip-runtime.json'), 'utf8')));
  } catch {
    return {};
  }
}

/**
 * Blank texts are skipped as well: ' ' in the first variable lets the second one count.
 */
const firstFilled = (...values: unknown[]) => values.map((value) => asText(value).trim()).find(Boolean);

export async function initMainProcessSentry(): Promise<void> {
  const { env } = process;
  const built = readBuildSettings();
  const dsn = firstFilled(env.SENTRY_DSN, env.PLATFORM_PUBLIC_SENTRY_DSN, built.dsn);
  if (!dsn) return console.info('[Error reports] No DSN is set: crash reporting is off.');
  try {
    // Loaded here rather than at the top, so that a host without a DSN never loads the library.
    const sentry = await import('@sentry/electron/main');
    sentry.init({
      dsn,
      environment:
        firstFilled(env.PLATFORM_PUBLIC_ENVIRONMENT, built.environment) ??
        (IS_DEVELOPMENT ? 'development' : 'production'),
      release: `vuno-pos@${app.getVersion()}`,
      tracesSampleRate: 0,
      initialScope: { tags: { runtime: 'desktop-host', process: 'main' } },
      // The pages report for themselves. The default mode adds a scheme, which is refused once the app is ready.
      ipcMode: sentry.IPCMode.Classic,
      integrations: (defaults) => defaults.filter(({ name }) => name !== 'PreloadInjection'),
    });
    // Set only after init returned, so a client that failed to start is never used.
    client = sentry;
  } catch (error) {
    console.warn('[Error reports] Could not start:', error);
  }
}

function withClient(use: (client: Client) => void): void {
  try {
    if (client) use(client);
  } catch {
    // Whoever reports is already dealing with a failure.
  }
}

export function captureMainException(error: unknown, context: Record<string, unknown> = {}): void {
  // The loose comparison drops null and undefined but keeps 0, false and ''.
  const known = Object.entries(context).filter(([, value]) => value != null);
  const tags = Object.fromEntries(known.map(([name, value]) => [name, String(value)]));
  withClient((sentry) => sentry.captureException(error, { tags }));
}

export function addMainBreadcrumb(message: string, data?: Record<string, unknown>): void {
  withClient((sentry) => sentry.addBreadcrumb({ category: 'lifecycle', level: 'info', message, data }));
}
