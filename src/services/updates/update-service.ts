import * as channel from './channel.ts';
import * as overTheAir from './over-the-air.ts';
import * as reinstall from './reinstall.ts';
import { parseVersionNumeric } from './release-policy.ts';

/** Knows where releases come from. In a browser and on the desktop the adapters do the updating. */
export const updateService = {
  ...channel,
  ...overTheAir,
  ...reinstall,
  compareVersions: (a: string, b: string): number => Math.sign(parseVersionNumeric(a) - parseVersionNumeric(b)),
  isEmbeddedLaunch: (): boolean => channel.getVersionInfo().isEmbeddedLaunch,
  checkForAllUpdates: async () => ({
    otaUpdate: await overTheAir.checkForUpdates(),
    reinstallCheck: await reinstall.checkForReinstall(),
  }),
};
