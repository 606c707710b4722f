// The error-reporting client. It is a chunk of its own, fetched only where an address is set.
import {
  breadcrumbsIntegration,
  dedupeIntegration,
  globalHandlersIntegration,
  httpContextIntegration,
  init,
  linkedErrorsIntegration,
} from '@sentry/browser';
import { APP_CONFIG } from '#platform/app-config.ts';
import { redactObservabilityBreadcrumb, redactObservabilityEvent } from '#services/auth/sign-in/redaction.ts';

export { addBreadcrumb, captureException, setTag } from '@sentry/browser';

export function startClient(dsn: string): void {
  init({
    dsn,
    environment: 'production',
    release: `${APP_CONFIG.slug}@${APP_CONFIG.version}`,
    tracesSampleRate: 0,
    beforeSend: redactObservabilityEvent,
    beforeBreadcrumb: redactObservabilityBreadcrumb,
    // No trail of clicks or console lines: the presses on a keypad spell out a passcode, and no hook could tell.
    defaultIntegrations: false,
    integrations: [
      globalHandlersIntegration(),
      linkedErrorsIntegration(),
      dedupeIntegration(),
      httpContextIntegration(),
      breadcrumbsIntegration({ dom: false }),
    ],
  });
}
