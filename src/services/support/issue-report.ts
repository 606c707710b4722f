/*
 * Turns an issue into a plain text and hands it to the platform's share function. The text is
 * built from blocks: what happened, the context, the device's environment and the account. Account
 * details are read from the auth state when the report is built, not when the issue arose.
 */
import { nowIso } from '#lib/time.ts';
import { shareText } from '#platform/share.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { useAuthStore } from '#state/auth-store.ts';
import type { Issue } from '#state/reportable-error-store.ts';
import { collectSupportEnvironment, formatSupportEnvironmentBlock } from './environment.ts';

function detailOf(error: unknown): string | null {
  // An API error also names its status, as in "Not found (HTTP 404)"; without a status it falls
  // through to the checks below.
  if (error instanceof ApiError && error.statusCode) return `${error.message} (HTTP ${error.statusCode})`;
  if (error instanceof Error) return error.message;
  return error === null || error === undefined ? null : String(error);
}

export async function buildIssueShareMessage({ message, screen, action, error }: Issue): Promise<string> {
  const { selectedStore, user } = useAuthStore.getState();
  const detail = detailOf(error);
  const blocks = [
    ['Tavo POS — Issue Report', `Time: ${nowIso()}`],
    ['What happened:', message, detail && detail !== message && `Detail: ${detail}`],
    [(screen || action) && 'Context:', screen && `  Screen: ${screen}`, action && `  Action: ${action}`],
    [formatSupportEnvironmentBlock(await collectSupportEnvironment())],
    [
      'Account:',
      `  Store: ${selectedStore?.name ?? 'N/A'}`,
      `  Store ID: ${selectedStore?.id ?? 'N/A'}`,
      `  User ID: ${user?.id ?? 'N/A'}`,
    ],
    ['Share this with the Tavo POS support team.'],
  ];
  // The first filter drops missing lines, the second whole blocks that came out empty, such as the
  // context with neither screen nor action.
  return blocks
    .map((lines) => lines.filter(Boolean).join('\n'))
    .filter(Boolean)
    .join('\n\n');
}

/**
 * The promise is handed over unawaited, so shareText is called at once.
 */
export const shareIssueReport = (issue: Issue): Promise<void> =>
  shareText('Tavo POS Issue Report', buildIssueShareMessage(issue));
