// The installed desktop app's version, which can differ from that of the pages.
import { attempt } from '#lib/attempt.ts';
import { getDesktopHostApi } from '#platform/runtime.ts';
import { APP_VERSION } from '#platform/version.ts';

let installed: string | undefined;

export const getClientAppVersionSync = (): string => installed ?? APP_VERSION;

export async function getClientAppVersion(): Promise<string> {
  const env = await attempt('[AppUpdate] The host did not tell its version', () => getDesktopHostApi()?.getEnv());
  installed = env?.appVersion || installed;
  return getClientAppVersionSync();
}

export const primeClientAppVersion = (): void => void getClientAppVersion();
