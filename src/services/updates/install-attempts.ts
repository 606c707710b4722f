// What became of a compulsory install outlives the restart that it caused: the old version may have come back.
import { localDateString } from '#lib/dates.ts';
import { asRecord } from '#lib/values.ts';
import { keyValueStorage } from '#platform/storage.ts';

const ASKED = 'updates:install_asked';
const PUT_OFF = 'updates:put_off';

interface Versions {
  currentVersion: string;
  latestVersion: string;
}

/** To be called before the app is left to the installer or the store. */
export const noteInstallAsked = ({ currentVersion, latestVersion }: Versions): void =>
  keyValueStorage.setJson(ASKED, { currentVersion, latestVersion });

/** Whether this version should have been gone by now. */
export function hasInstallFailed({ currentVersion, latestVersion }: Versions): boolean {
  const asked = asRecord(keyValueStorage.getJson(ASKED));
  return asked.currentVersion === currentVersion && asked.latestVersion === latestVersion;
}

const todayAt = (latestVersion = ''): string => `${localDateString()} ${latestVersion}`;

/** The till sells on for the rest of the day, whatever restarts. */
export const putOffUpdate = (latestVersion?: string): void => keyValueStorage.setItem(PUT_OFF, todayAt(latestVersion));

export const isUpdatePutOff = (latestVersion?: string): boolean =>
  keyValueStorage.getItem(PUT_OFF) === todayAt(latestVersion);
