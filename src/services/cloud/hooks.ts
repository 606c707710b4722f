import { createHooks } from '#lib/hooks.ts';
import type { JsonRecord } from '#lib/values.ts';
import type { LoginSupportCode } from './support-codes.ts';

export interface LoginDiagnosis {
  userTitle: string;
  userMessage: string;
  supportCode: LoginSupportCode;
  supportDetailsLine?: string | null;
}

export const apiHooks = createHooks({
  /**
   * Trades the refresh token for a new access token and stores it. False when the cloud refuses; it throws when
   * the cloud could not be asked, and then the session stays.
   */
  refreshSession: async (): Promise<boolean> => false,
  invalidateSessionAndPrompt: async (_options: { reason: string; source: string }): Promise<void> => {},
  /** A 403 that the caller did not ask to keep quiet. The listener knows which refusals need no notice. */
  forbidden: (_routeKey: string, _body: JsonRecord): void => {},
  /** For what may be a page's first call: the cloud sets sales against counts by their time, so it must know this clock. */
  measureClock: async (): Promise<void> => {},
  runLoginConnectivityProbes: async (): Promise<LoginDiagnosis | null> => null,
});
