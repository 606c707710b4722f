// Reports exceptions, with a trail of breadcrumbs, to the error server. Without its address nothing here does anything.
import { attempt } from '#lib/attempt.ts';
import { firstText } from '#lib/values.ts';
import { BUILD_SETTINGS, getRuntimeConfig } from '#platform/deployment.ts';
import { isDesktopHost } from '#platform/runtime.ts';
import type { Breadcrumb } from '#services/sync/signals.ts';

type Client = typeof import('./error-client.ts');

const TAG = '[Observability]';

let hasRun = false;
let client: Promise<Client | undefined> | undefined;

const readDsn = () => firstText(getRuntimeConfig().SENTRY_DSN, BUILD_SETTINGS.errorReportsDsn);

/** What is reported while the client loads waits for it, in order. */
function withClient(use: (client: Client) => void): void {
  if (readDsn()) void client?.then((loaded) => loaded && attempt(`${TAG} Failed to report`, () => use(loaded)));
}

export function initObservability(): void {
  if (hasRun) return;
  hasRun = true;
  const dsn = readDsn();
  if (!dsn) {
    console.info(`${TAG} The DSN is empty; error reporting is off`);
    return;
  }
  client = attempt(`${TAG} Failed to start error reporting`, async () => {
    const loaded = await import('./error-client.ts');
    const runtime = isDesktopHost() ? 'desktop-host' : 'web';
    loaded.startClient(dsn);
    loaded.setTag('runtime', runtime);
    console.info(`${TAG} Runtime ${runtime}: reports go to the GlitchTip server`);
    return loaded;
  });
}

/** Reports name the device and the outlet, never the person. */
export const setObservabilityUserContext = (ids: { deviceId?: string | null; storeId?: string | null }): void =>
  withClient(({ setTag }) => {
    if (ids.deviceId) setTag('deviceId', ids.deviceId);
    if (ids.storeId) setTag('storeId', ids.storeId);
  });

export const addObservabilityBreadcrumb = ({ category, message, level = 'info', data = {} }: Breadcrumb): void =>
  withClient(({ addBreadcrumb }) => {
    const present = Object.entries(data).filter(([, value]) => value !== null && value !== undefined);
    addBreadcrumb({ category, message, level, ...(present.length > 0 && { data: Object.fromEntries(present) }) });
  });

/** The tags hold for this report only. */
export const captureObservabilityException = (error: unknown, tags: Record<string, string> = {}): void =>
  withClient(({ captureException }) => void captureException(error, { tags }));
