/*
 * Runs the update code against a scripted cloud, site, desktop host and phone client, and watches
 * what the user would meet: the answer, the refusal text, the reload or the install. The policy is
 * tried first as a plain function, then the status check, then the browser, desktop and phone ways
 * of updating. Sign-out is a spy throughout, because much of what is held here concerns its
 * timing: nobody may be signed out for an update that does not come. Platform, sale guard, globals
 * and timers are shared state, so each test puts them back when it ends.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { HostUpdateState } from '#platform/bridge/payloads.ts';
import { type NativePlatform, setNativePlatform } from '#platform/native.ts';
import { signOutBeforeAppUpdate } from '#services/auth/session/shutdown.ts';
import { setPendingSaleGuard } from '#services/till/session/pending-sale.ts';
import { useTestCloud } from '#tests/cloud.ts';
import { resetDevice } from '#tests/device.ts';
import { getUpdateAdapter } from './adapters.ts';
import { DesktopHostUpdateService } from './desktop-update-service.ts';
import { hasInstallFailed } from './install-attempts.ts';
import { PwaUpdateService } from './pwa-update-service.ts';
import { evaluateAppReleasePolicy } from './release-policy.ts';
import { updateService } from './update-service.ts';
import { checkAppUpdateStatus } from './update-status.ts';

// Vitest lifts these mocks above the imports, so the services get the spy and not the real
// sign-out.
vi.mock('#services/auth/session/shutdown.ts', () => ({ signOutBeforeAppUpdate: vi.fn() }));
// The backup succeeds at once, so it neither delays nor stops an update here.
vi.mock('#services/sync/rescue/backup.ts', () => ({ backupPendingUploadsBeforeUpdate: async () => ({ ok: true }) }));

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  // Empties the call records, which matters for the spies that are made once per `describe` and
  // shared by its tests.
  vi.clearAllMocks();
  setPendingSaleGuard(false);
  setNativePlatform(null);
});

// Each row ends with the expected `updateAvailable` and `forceUpdate`. The first shows that a
// force flag does nothing on the latest version. The second would fail if versions were compared
// as text, where "1.31.10" sorts before "1.31.9". The last has no version in the answer, and the
// minimum alone decides.
test.each([
  ['1.31.6', { version: '1.31.6', minSupportedVersion: '1.30.0', forceUpdate: true }, false, false],
  ['1.31.9', { appVersion: '1.31.10' }, true, false],
  ['1.31.6', { version: '1.32.0', forceUpdate: true }, true, true],
  ['1.29.9', { minSupportedVersion: '1.30.0' }, true, true],
])('the policy for %s with %o', (version, answer, updateAvailable, forceUpdate) => {
  expect(evaluateAppReleasePolicy(version, answer)).toMatchObject({ updateAvailable, forceUpdate });
});

describe('a check for updates', () => {
  const cloud = useTestCloud();

  test('tells what the cloud has published, without a sign-in', async () => {
    resetDevice(cloud.apiUrl);
    // Nothing is published yet, so the latest version falls back to 1.0.0 itself, and that counts
    // as a match.
    expect(await checkAppUpdateStatus('1.0.0')).toMatchObject({ status: 'up_to_date', matchedOverdeck: true });
    await cloud.configure({ release: { version: '1.2.0', releaseNotes: ' Faster ' } });
    // The spaces round the notes are gone, and the `$` makes sure that nothing follows them.
    expect((await checkAppUpdateStatus('1.0.0')).message).toMatch(/Current: v1.0.0\nNew: v1.2.0\n\nFaster$/);
  });

  // The first cloud leaves the request open until the time limit ends it. The second answers with
  // a body that is not JSON, which gives no policy straight away. Both must end as "up_to_date"
  // without a match, not as an error.
  test.each([
    ['never answers', () => new Promise(() => {})],
    ['answers with a page', () => new Response('<html>')],
  ])('ends when the cloud %s', async (_, answer) => {
    resetDevice(answer);
    // Switched on before the check starts, so that its 40-second limit runs on the fake clock.
    vi.useFakeTimers();
    const status = checkAppUpdateStatus();
    await vi.advanceTimersByTimeAsync(40_000);
    expect(await status).toMatchObject({ status: 'up_to_date', matchedOverdeck: false });
  });
});

describe('in a browser', () => {
  test('checks that come close together share one request', async () => {
    const { requests } = resetDevice(() => ({ version: '9.0.0' }));
    const service = new PwaUpdateService();
    const heard = vi.fn();
    service.onUpdateAvailable(heard);
    await service.checkForUpdate();
    // The second check is not due yet and returns what the first one learned. One request and one
    // announcement are the proof.
    expect(await service.checkForUpdate()).toMatchObject({ updateAvailable: true, latestVersion: '9.0.0' });
    expect([requests.length, heard.mock.calls.length]).toEqual([1, 1]);
  });

  describe('the files on the site', () => {
    const [reload, drop] = [vi.fn(), vi.fn()];
    // A start page that names its script. The page that is running has "/running.js", so the same
    // name means the same files and "/next.js" means newer ones.
    const startPage = (script: string) => async () => new Response(`<script type="module" src="${script}">`);
    const REFUSED = { server: 'Check your connection', sameFiles: 'not ready for this device yet' };

    beforeEach(() => {
      // The cache storage holds a single entry, so dropping the cached app shows as exactly one
      // delete.
      vi.stubGlobal('location', { reload }).stubGlobal('caches', { keys: async () => ['app'], delete: drop });
      vi.stubGlobal('document', { querySelector: () => ({ getAttribute: () => '/running.js' }) });
    });

    // The number is how many caches a repair drops: one when the site answers with the same files,
    // none when it gives no usable answer. The last column is what an update tells the user in the
    // same situation.
    test.each([
      ['are the same', startPage('/running.js'), 1, REFUSED.sameFiles],
      ['are out of reach', () => Promise.reject(new TypeError('Failed to fetch')), 0, REFUSED.server],
      ['are not served', async () => new Response('', { status: 502 }), 0, REFUSED.server],
    ])('%s: a repair reloads all the same, and an update signs nobody out', async (_, fetch, dropped, refusal) => {
      vi.stubGlobal('fetch', fetch);
      await new PwaUpdateService().applyUpdate();
      // Counted before the adapter is called, so the numbers belong to the repair alone.
      expect([drop.mock.calls.length, reload.mock.calls.length]).toEqual([dropped, 1]);
      await expect(getUpdateAdapter().applyUpdate()).rejects.toThrow(refusal);
      expect(signOutBeforeAppUpdate).not.toHaveBeenCalled();
    });

    test('are newer, and the browser keeps no service worker: a reload takes them', async () => {
      vi.stubGlobal('fetch', startPage('/next.js'));
      expect(await getUpdateAdapter().applyUpdate()).toBe(true);
      // The order matters, since the reload ends the page that does the signing out.
      expect(signOutBeforeAppUpdate).toHaveBeenCalledBefore(reload);
    });
  });

  // The guard has to be looked at before the sign-out; otherwise a cashier with an open sale would
  // be signed out and then refused.
  test('an open sale refuses the update before anybody is signed out', async () => {
    setPendingSaleGuard(true);
    await expect(getUpdateAdapter().applyUpdate()).rejects.toThrow('ACTIVE_SALE_BLOCKS_UPDATE');
    expect(signOutBeforeAppUpdate).not.toHaveBeenCalled();
  });
});

describe('on the desktop', () => {
  const [installUpdate, open] = [vi.fn(), vi.fn()];
  // Filled in when the service subscribes to the host, after which a test can speak as the host by
  // calling it.
  let report: (state: HostUpdateState) => void;
  let service: DesktopHostUpdateService;

  beforeEach(() => {
    resetDevice(() => ({}));
    vi.useFakeTimers();
    // Bare event targets are enough for code that adds listeners, and `open` records the address
    // of the download page.
    vi.stubGlobal('document', new EventTarget()).stubGlobal('window', Object.assign(new EventTarget(), { open }));
    vi.stubGlobal('desktopHostAPI', {
      isDesktopHost: true,
      installUpdate,
      getEnv: async () => ({ appVersion: '1.31.6' }),
      checkForUpdates: async () => ({ ok: true }),
      onUpdateStatus(listener: typeof report) {
        report = listener;
      },
    });
    service = new DesktopHostUpdateService();
    // The promise is returned so that Vitest waits for the service to be ready before a test
    // reports anything.
    return service.initialize();
  });

  // The host counts in percent, while listeners get a share from 0 to 1: 35 arrives as 0.35.
  const downloading = (percent: number) => report({ status: 'downloading', percent, transferred: 0, total: 0 });

  test('an update waits for its download and is installed', async () => {
    const progress: number[] = [];
    downloading(35);
    // Starts in the middle of a download and is not awaited, because the test has to play the host
    // meanwhile. The empty `catch` keeps a late rejection from failing the run.
    void service.applyUpdate({ onProgress: (step) => progress.push(step.progress) }).catch(() => {});
    downloading(40);
    expect(installUpdate).not.toHaveBeenCalled();
    report({ status: 'downloaded', version: '1.32.0' });
    await expect.poll(() => installUpdate).toHaveBeenCalled();
    // The first step is the 35 percent reported before `applyUpdate` was called, so a caller who
    // joins late is told at once where the download stands.
    expect(progress).toEqual([0.35, 0.4, 1]);
  });

  // A host that reports an error passes its own text on. One that stays silent is given up after
  // 30 seconds with a general text.
  test.each([
    ['refuses', () => report({ status: 'error', error: 'No installer' }), 'No installer'],
    ['does nothing', () => vi.advanceTimersByTimeAsync(30_000), 'Could not install'],
  ])('an install that the host %s has failed, for good, and signs nobody out', async (_, happen, error) => {
    report({ status: 'downloaded', version: '1.32.0' });
    const applied = service.applyUpdate();
    // Marks the rejection as handled, since it can come before the `expect` below is attached.
    applied.catch(() => {});
    await expect.poll(() => installUpdate).toHaveBeenCalled();
    await happen();
    await expect(applied).rejects.toThrow(error);
    const info = await service.checkForUpdate(true);
    expect(hasInstallFailed(info)).toBe(true);
    // The failure belongs to an app still on the old version. Once 1.32.0 is running, the same
    // record no longer counts.
    expect(hasInstallFailed({ ...info, currentVersion: '1.32.0' })).toBe(false);
    expect(signOutBeforeAppUpdate).not.toHaveBeenCalled();
  });

  test('an update that is being fetched stays announced while the host checks again, with a network or without', async () => {
    downloading(35);
    // Both reports go to the same service, one after the other, so the offer must outlive the
    // check and then its failure as well.
    for (const state of [{ status: 'checking' }, { status: 'error', error: 'Offline' }] as const) {
      report(state);
      expect(await service.checkForUpdate(true)).toMatchObject({ updateAvailable: true });
    }
  });

  // A blank error text from the host is replaced by a general one. In the last row the sale begins
  // after `applyUpdate` was called, so the guard must be asked again once the download is done.
  test.each([
    ['the check hangs', () => vi.advanceTimersByTime(40_000), 'Update check timed out'],
    ['the host fails', () => report({ status: 'error', error: ' ' }), 'Update download failed'],
    [
      'a sale was begun meanwhile',
      () => {
        setPendingSaleGuard(true);
        report({ status: 'downloaded', version: '1.32.0' });
      },
      'ACTIVE_SALE_BLOCKS_UPDATE',
    ],
  ])('nothing is installed when %s', async (_, happen, error) => {
    // Puts the service into a running check, so that `applyUpdate` has something to wait for.
    report({ status: 'checking' });
    const applied = service.applyUpdate();
    happen();
    await expect(applied).rejects.toThrow(error);
    expect(installUpdate).not.toHaveBeenCalled();
  });

  // Stricter than the case of a running download: the phase must stay "downloaded" too, so that
  // the update can still be installed.
  test('a finished download stays on offer through a later check that fails', async () => {
    report({ status: 'downloaded', version: '1.32.0' });
    for (const state of [{ status: 'checking' }, { status: 'error', error: 'Offline' }] as const) {
      report(state);
      expect(await service.checkForUpdate(true)).toMatchObject({ updateAvailable: true, phase: 'downloaded' });
    }
  });

  test('with nothing in the feed nobody is signed out, and an outdated app is sent to the download page', async () => {
    // The cloud's empty answer names no newer version, so there is nothing to do and the result is
    // false, not an error.
    expect(await getUpdateAdapter().applyUpdate()).toBe(false);
    resetDevice(() => ({ version: '1.32.0' }));
    // Now the cloud names 1.32.0 while the host runs 1.31.6 and offers no download, which leaves
    // the download page as the way on.
    await expect(getUpdateAdapter().applyUpdate()).rejects.toThrow('Opened the download page');
    expect(open.mock.calls[0]?.[0]).toMatch(/\/download\?reinstall=true$/);
    expect(signOutBeforeAppUpdate).not.toHaveBeenCalled();
  });
});

describe('in a phone app', () => {
  function phoneWith(client: object) {
    // `client` is spread last, so a test can replace any of the defaults, such as the channel.
    const overTheAir = { isEnabled: true, channel: 'staging', runtimeVersion: '1.31.6', ...client };
    setNativePlatform({ extra: {}, overTheAir } as NativePlatform);
  }

  // Rows two and three publish under "preview" and expect no reason: an entry for another channel
  // must not reach staging or production. The last row shows that production does obey its own
  // minimum.
  test.each([
    ['staging', { staging: { runtimeVersion: '1.32.0' } }, 'Runtime version changed - native update required'],
    ['staging', { preview: { runtimeVersion: '1.31.6', requiresReinstall: true } }, undefined],
    ['production', { preview: { runtimeVersion: '2.0.0' } }, undefined],
    ['production', { production: { minSupportedVersion: '9.0.0' } }, expect.stringContaining('below minimum')],
  ])('the reinstall check on %s with %o', async (channel, manifest, reason) => {
    resetDevice(() => manifest);
    phoneWith({ channel });
    expect(await updateService.checkForReinstall()).toMatchObject({ reason, reinstallRequired: !!reason });
  });

  test('only a check that worked holds the next one back', async () => {
    resetDevice();
    // Fails once, then works. The message expected from the failure is the general one, not
    // "Offline".
    const check = vi.fn().mockRejectedValueOnce(new Error('Offline')).mockResolvedValue({ isAvailable: false });
    phoneWith({ check });
    // Three calls reach the client twice: the failure stores no time, so the second call goes
    // through, and its success holds back the third.
    for (const error of ['Failed to check for updates', undefined, undefined]) {
      expect((await updateService.checkWithThrottle()).error).toBe(error);
    }
    expect(check).toHaveBeenCalledTimes(2);
  });
});
