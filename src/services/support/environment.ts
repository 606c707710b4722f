// The device, runtime and build, as every text for support describes them.

import { attempt, attemptSync } from '#lib/attempt.ts';
import { deviceDateSettings } from '#lib/time-zone.ts';
import { truncate } from '#lib/values.ts';
import { getDeviceIdentity, getOrCreateDeviceId } from '#platform/device-identity.ts';
import { getCachedNetworkStatus } from '#platform/network.ts';
import { getDesktopHostApi, getRuntimeTarget, isDesktopHost } from '#platform/runtime.ts';
import { updateService } from '#services/updates/update-service.ts';

type Maybe<T = string> = T | null;

/**
 * One flat record, so that formatters can take a Partial of it and callers can override single
 * fields. Null means that a detail is unknown, which differs from false: isPhysicalDevice null
 * prints no line, while false prints a "no".
 */
export interface SupportEnvironment {
  runtimeTarget: string;
  os: string;
  osName: Maybe;
  osVersion: Maybe;
  deviceType: Maybe;
  brand: Maybe;
  modelName: Maybe;
  deviceName: Maybe;
  isPhysicalDevice: Maybe<boolean>;
  isDesktopHost: boolean;
  desktopHostVersion: Maybe;
  chromeVersion: Maybe;
  appVersion: Maybe;
  buildNumber: Maybe;
  channel: Maybe;
  runtimeVersion: Maybe;
  updateId: Maybe;
  isEmbeddedLaunch: Maybe<boolean>;
  deviceId: Maybe;
  deviceLabel: Maybe;
  networkOnline: Maybe<boolean>;
  networkType: Maybe;
  screen: Maybe;
  locale: Maybe;
  timezone: Maybe;
  userAgentBrief: Maybe;
}

/** Only Chromium has them. */
interface ClientHints {
  /**
   * Asks for the detailed hints by name. The low-entropy ones, platform and mobile, come back
   * without being asked for, which is why readHardware can use them.
   */
  getHighEntropyValues(names: string[]): Promise<Partial<Record<string, string | boolean>>>;
}

const UNREAD = '[SupportEnvironment] Could not read a detail';

async function readHardware() {
  const hints = (globalThis.navigator as { userAgentData?: ClientHints } | undefined)?.userAgentData;
  // Where the browser has no userAgentData, this gives undefined, and the fields below fall back
  // to 'Web', 'web' or null.
  const known = await attempt(UNREAD, () => hints?.getHighEntropyValues(['platformVersion', 'model']));
  // A hint that is missing or empty becomes null, so that a blank model doesn't count as known.
  const text = (name: string) => String(known?.[name] ?? '') || null;
  // Applies when the hints say the device is not mobile: Android then means a tablet, another
  // platform a desktop. A mobile device is a 'phone' whatever its platform.
  const largerType = known?.platform === 'Android' ? 'tablet' : 'desktop';
  return {
    osName: text('platform') ?? 'Web',
    osVersion: text('platformVersion'),
    deviceType: known ? (known.mobile ? 'phone' : largerType) : 'web',
    brand: 'Web',
    modelName: text('model'),
    deviceName: null,
    isPhysicalDevice: null,
  };
}

async function readIdentity() {
  const identity = await attempt(UNREAD, getDeviceIdentity);
  // Tries the stored identity's id, then its fingerprint, and calls getOrCreateDeviceId just when
  // both are missing. Each read has its own attempt, so a failed identity still leaves the second
  // way open.
  const deviceId = identity?.deviceId ?? identity?.fingerprint ?? (await attempt(UNREAD, getOrCreateDeviceId));
  return { deviceId: deviceId ?? null, deviceLabel: identity?.label ?? null };
}

function readScreen(): Maybe {
  const { innerWidth: width, innerHeight: height, devicePixelRatio: scale } = globalThis;
  // A size of zero, or none at all outside a window, counts as unknown rather than as "0x0".
  if (!width || !height) return null;
  // The scale is added when it isn't 1: 1280 by 800 at scale 2 gives "1280x800@2", at scale 1 just
  // "1280x800".
  return `${Math.round(width)}x${Math.round(height)}${scale && scale !== 1 ? `@${scale}` : ''}`;
}

/** Never fails: what can't be read is null. */
export async function collectSupportEnvironment(extra: Partial<SupportEnvironment> = {}): Promise<SupportEnvironment> {
  // The version is taken out because it goes in as appVersion; the other build fields are spread
  // in under their own names, so those names must match SupportEnvironment.
  const { version, ...build } = updateService.getVersionInfo();
  const host = attemptSync(UNREAD, () => getDesktopHostApi()?.versions);
  const dates = attemptSync(UNREAD, deviceDateSettings);
  const network = getCachedNetworkStatus();
  // Later entries win over earlier ones. That is why extra is spread last: a caller's value
  // replaces what was read here.
  return {
    runtimeTarget: getRuntimeTarget(),
    os: 'web',
    ...(await readHardware()),
    isDesktopHost: isDesktopHost(),
    desktopHostVersion: host?.desktopHost ?? null,
    chromeVersion: host?.chrome ?? null,
    appVersion: version,
    ...build,
    ...(await readIdentity()),
    networkOnline: network.isOnline,
    networkType: network.type === 'unknown' ? null : network.type,
    screen: readScreen(),
    locale: dates?.locale ?? null,
    timezone: dates?.timeZone ?? null,
    userAgentBrief: truncate(globalThis.navigator?.userAgent ?? '', 160) || null,
    ...extra,
  };
}

/**
 * Skips null, undefined, false and empty parts, so a missing piece leaves no stray separator. With
 * nothing left it gives '', which the line formatter then drops.
 */
const join = (separator: string, ...parts: (Maybe | false | undefined)[]) => parts.filter(Boolean).join(separator);

function appText({ appVersion, buildNumber, channel, updateId, isEmbeddedLaunch }: Partial<SupportEnvironment>) {
  // A real update id is shortened to its first 8 characters. The id 'embedded', or none, falls
  // through to the launch flag. Version 1.4.0, build 52, channel stable and update abcdef123456
  // give "v1.4.0 · build 52 · stable · ota abcdef12".
  const update = updateId && updateId !== 'embedded' ? `ota ${updateId.slice(0, 8)}` : isEmbeddedLaunch && 'embedded';
  return join(' · ', appVersion && `v${appVersion}`, buildNumber && `build ${buildNumber}`, channel, update);
}

/**
 * Takes a partial record, so it can print details that were saved or trimmed elsewhere. The
 * heading is returned even when no detail is known.
 */
export function formatSupportEnvironmentLines(
  environment: Partial<SupportEnvironment>,
  { heading = 'Environment' } = {},
): string[] {
  const { modelName, deviceName, isPhysicalDevice, networkOnline, networkType, desktopHostVersion } = environment;
  const host = environment.isDesktopHost
    ? ['DesktopHost', desktopHostVersion && `desktophost ${desktopHostVersion}`]
    : [];
  // The order of the keys is the order of the lines, and each key is the printed label. Booleans
  // are turned into words here, since a bare false would be dropped below: a networkOnline of
  // false must still print "offline". The device name gets a line just when it differs from the
  // model.
  const values = {
    Runtime: join(' / ', environment.runtimeTarget, environment.os, ...host),
    'Device type': environment.deviceType,
    Hardware: join(' ', environment.brand, modelName || deviceName),
    'Device name': deviceName !== modelName && deviceName,
    OS: join(' ', environment.osName, environment.osVersion),
    'Physical device': typeof isPhysicalDevice === 'boolean' && (isPhysicalDevice ? 'yes' : 'no (simulator/emulator)'),
    App: appText(environment),
    'Runtime version': environment.runtimeVersion,
    'Device ID': environment.deviceId,
    'Device label': environment.deviceLabel,
    Network:
      (typeof networkOnline === 'boolean' || networkType) &&
      join(' ', networkOnline ? 'online' : 'offline', networkType && `(${networkType})`),
    Screen: environment.screen,
    Locale: environment.locale,
    Timezone: environment.timezone,
    Chrome: environment.chromeVersion,
    'User-Agent': environment.userAgentBrief,
  };
  // Returning an empty array from flatMap leaves the line out; a known locale of en-GB becomes "
  // Locale: en-GB".
  return [heading, ...Object.entries(values).flatMap(([label, value]) => (value ? `  ${label}: ${value}` : []))];
}

/**
 * Borrows the parameters of the line formatter, so the two signatures can't drift apart.
 */
export const formatSupportEnvironmentBlock = (...args: Parameters<typeof formatSupportEnvironmentLines>): string =>
  formatSupportEnvironmentLines(...args).join('\n');
