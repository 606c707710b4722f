/*
 * Runs the phone's update against a test cloud that serves a package and a simulated phone that
 * stores and installs it. The package is built in memory, published into the folder the cloud
 * serves from, and fetched through the real service, with pauses, cut lines and cancels set off
 * partway. Results are judged by the bytes on the phone, the offsets the cloud was asked for, the
 * phases heard and the stored note. A second group follows the whole update through sign-out and
 * installer, store or over-the-air reload. Each test starts from a fresh device, phone and release
 * 9.0.0, so none depends on another.
 */
import { randomBytes } from 'node:crypto';
import { readdirSync, readFileSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { answerActionSheet, registerActionSheet } from '#platform/alerts.ts';
import { BUILD_SETTINGS } from '#platform/deployment.ts';
import { signOutBeforeAppUpdate } from '#services/auth/session/shutdown.ts';
import { useTestCloud } from '#tests/cloud.ts';
import { resetDevice } from '#tests/device.ts';
import { startPhone } from '#tests/phone.ts';
import { getUpdateAdapter } from '../adapters.ts';
import { updateService } from '../update-service.ts';
import { assessDownloadedApk, CORRUPT_APK_USER_MESSAGE } from './apk-checks.ts';
import { loadResumeSnapshot } from './apk-files.ts';
import { resolveDirectApkUrl } from './apk-resume.ts';
import { ApkUpdateService } from './apk-update-service.ts';
import { NativeUpdateCoordinator } from './coordinator.ts';

// Vitest lifts these mocks above the imports. The sign-out becomes a spy, whose calls can be
// counted and ordered against the installer.
vi.mock('#services/auth/session/shutdown.ts', () => ({ signOutBeforeAppUpdate: vi.fn() }));
vi.mock('#services/sync/rescue/backup.ts', () => ({ backupPendingUploadsBeforeUpdate: async () => ({ ok: true }) }));

/**
 * The four signature bytes make it look like a zip. Random contents matter: a resumed download
 * with a gap or a shift would not equal the original.
 */
const BODY = Buffer.concat([Buffer.from('PK\x03\x04'), randomBytes(2_000_000)]);

/**
 * Adds the 22-byte end record of a zip, with the directory size at 12, its offset at 16 and the
 * comment length at 20. BODY has 2,000,004 bytes, so the default directory begins at 1,999,954 and
 * its 50 bytes end exactly where the end record starts.
 */
function archive({ comment = '', directoryAt = BODY.length - 50 } = {}): Buffer {
  const end = Buffer.alloc(22);
  end.write('PK\x05\x06');
  end.writeUInt32LE(50, 12);
  end.writeUInt32LE(directoryAt, 16);
  end.writeUInt16LE(comment.length, 20);
  return Buffer.concat([BODY, end, Buffer.from(comment)]);
}

const APK = archive();

// Each row spoils one thing. One byte off the front breaks the signature, and one byte added
// behind means the end record no longer closes the file. A directory at 1,999,955 would end at
// 2,000,005, one byte inside the end record. The first row is sound: its comment moves the end
// record away from the last 22 bytes, and an expected size below the real one is accepted.
test.each([
  [undefined, archive({ comment: 'x'.repeat(100) }), 1],
  ['too_small', APK.subarray(0, 1000), 0],
  ['size_mismatch', APK, APK.length + 1],
  ['html', Buffer.concat([Buffer.from('\ufeff\r\n<html'), APK]), 0],
  ['not_zip', APK.subarray(1), 0],
  ['missing_eocd', Buffer.concat([APK, Buffer.alloc(1)]), 0],
  ['bad_central_dir', archive({ directoryAt: BODY.length - 49 }), 0],
])('the check of a package finds %s', (reason, file, expectedSize) => {
  // The tail covers the 22-byte end record and the longest comment a 16-bit length can state,
  // 65,535 bytes. For the 1000-byte file it is the whole file.
  const ends = { head: file.subarray(0, 16), tail: file.subarray(-65_557) };
  expect(assessDownloadedApk({ ...ends, size: file.length, expectedSize }).reason).toBe(reason);
});

const cloud = useTestCloud();
let phone: ReturnType<typeof startPhone>;
const publish = (file: Buffer) => writeFileSync(join(phone.folder, 'tavo-pos.apk'), file);

// The phone must start before the package is published, because its folder is where the file goes
// and what the cloud is told to serve.
beforeEach(async () => {
  resetDevice(cloud.apiUrl);
  BUILD_SETTINGS.downloadHost = cloud.url;
  phone = startPhone({ installSource: 'sideload' });
  publish(APK);
  await cloud.configure({ release: { version: '9.0.0' }, releases_folder: phone.folder });
});
// One test uses fake timers, and the sign-out spy is shared by the whole file; without this, both
// would leak into the next test.
afterEach(() => {
  vi.useRealTimers();
  vi.clearAllMocks();
});

/** Once, when 40 % are on the phone. */
function midway(happen: () => unknown): void {
  phone.line.onBytes = (written) => {
    // The package has 2,000,026 bytes, so the event comes once 800,011 or more are written.
    if (written < APK.length * 0.4) return;
    // Taken off before the event, or the resumed download would set it off again.
    phone.line.onBytes = () => {};
    // The promise is handed back, so that the rejection of cutLine reaches the code that writes
    // the bytes.
    return happen();
  };
}

const cutLine = () => Promise.reject(new Error('Connection reset'));

describe('the download of a package', () => {
  let service: ApkUpdateService;
  let phases: string[];
  const download = (version = '9.0.0') =>
    service.downloadApk(`${cloud.apiUrl}/downloads/android`, 'production', undefined, version);
  // A failed result has no filePath, and reading the empty path throws, so a failure cannot pass
  // as a whole package.
  const isWhole = ({ filePath = '' }) => readFileSync(filePath).equals(APK);
  const kept = () => readdirSync(phone.files.documentFolder);
  // Leaves out the two probes of the link, HEAD and the one-byte range, so that only real
  // transfers count. A request without a range counts as offset 0.
  const offsets = async () =>
    (await cloud.requests('/downloads/android'))
      .filter(({ method, headers }) => method === 'GET' && headers.range !== 'bytes=0-0')
      .map(({ headers }) => Number(/\d+/.exec(headers.range ?? '0')));

  beforeEach(() => {
    service = new ApkUpdateService();
    phases = [];
    // The first entry is the present phase, heard on subscribing. Repeats are dropped, so the list
    // holds changes only and not each progress report.
    service.subscribeDownloadStatus(({ phase }) => phases.at(-1) !== phase && phases.push(phase));
  });

  test.each([
    ['the app goes away', () => phone.setAppState('background')],
    ['the line is cut while it is away', () => Promise.resolve(phone.setAppState('inactive')).then(cutLine)],
  ])('pauses when %s, and goes on when it is back', async (_, leave) => {
    midway(leave);
    const outcome = download();
    // Waits until the note is stored, which shows that the pause is complete before the test goes
    // on.
    await expect
      .poll(() => Number(loadResumeSnapshot('production')?.resumeData))
      .toBeGreaterThanOrEqual(APK.length * 0.4);
    // Made while the first call is paused, so it has to join and end with the same result.
    const joined = download();
    phone.setAppState('active');
    expect([isWhole(await outcome), await joined]).toEqual([true, await outcome]);
    expect(phases).toEqual(['idle', 'downloading', 'paused', 'downloading', 'idle']);
    // The second transfer must start at the stored place; an offset of 0 would mean the first 40 %
    // were loaded again.
    expect((await offsets())[1]).toBeGreaterThanOrEqual(APK.length * 0.4);
    expect(loadResumeSnapshot('production')).toBeNull();
  });

  test('goes on when the app is back before the pause was stored', async () => {
    // Both changes happen without an await between them, so the return arrives while the pause is
    // still being worked on.
    midway(() => {
      phone.setAppState('background');
      phone.setAppState('active');
    });
    expect(isWhole(await download())).toBe(true);
  });

  test('begins all the same when the app was left for a moment before its first byte', async () => {
    // Not awaited, so the app leaves and returns before the download has had time to receive
    // anything.
    const outcome = download();
    phone.setAppState('inactive');
    phone.setAppState('active');
    expect(isWhole(await outcome)).toBe(true);
  });

  // The last value is the offset expected of the second transfer. A file cut to 1000 bytes wins
  // over a note of at least 800,011, and a wanted 9.1.0 does not match the saved 9.0.0, so it
  // begins at 0.
  test.each([
    ['goes on from the partial file', '9.0.0', undefined, expect.toSatisfy((at: number) => at >= APK.length * 0.4)],
    ['goes on from the end of a file that lost its last part', '9.0.0', 1000, 1000],
    ['starts afresh for another version', '9.1.0', undefined, 0],
  ])('after a cut line and a restart it %s', async (_, version, shortenedTo, offset) => {
    midway(cutLine);
    expect([(await download()).error, service.getDownloadPhase()]).toEqual([
      expect.stringContaining('interrupted'),
      'error',
    ]);
    if (shortenedTo) truncateSync(phone.files.documentFolder + kept()[0], shortenedTo);
    // A new instance stands for the restart: nothing in memory is left, only the note and the
    // partial file.
    service = new ApkUpdateService();
    expect(isWhole(await download(version))).toBe(true);
    expect(await offsets()).toEqual([0, offset]);
  });

  // Both downloads end without a network error, so it is the integrity check that has to reject
  // them and clear the file and the note.
  test.each([
    ['an error page', () => cloud.addRule({ when: { path: '/downloads/android' }, times: 0, do: { status: 502 } })],
    ['a package without its end', () => publish(BODY)],
  ])('keeps nothing of %s', async (_, spoil) => {
    await spoil();
    expect(await download()).toEqual({ success: false, error: CORRUPT_APK_USER_MESSAGE });
    expect([kept(), loadResumeSnapshot('production')]).toEqual([[], null]);
  });

  // A paused download has no transfer to break off, yet its waiting caller must still get an
  // answer, and its file and note must go.
  test('a cancel during a pause leaves nothing, and the next download works', async () => {
    midway(() => phone.setAppState('background'));
    const outcome = download();
    await expect.poll(() => service.getDownloadPhase()).toBe('paused');
    await service.cancelDownload();
    expect((await outcome).error).toBe('Download cancelled');
    expect([kept(), loadResumeSnapshot('production'), service.getDownloadPhase()]).toEqual([[], null, 'idle']);
    phone.setAppState('active');
    expect(isWhole(await download())).toBe(true);
  });

  // The first address has no .apk in it and counts as direct through '/releases/'. The second is a
  // page for people, so after both probes the original link is kept.
  test.each([
    ['/releases/downloads.json', true],
    ['/download.html', false],
  ])('a link that leads to %s is replaced: %s', async (path, isDirect) => {
    const [link, Location] = [`${cloud.apiUrl}/downloads/android`, cloud.apiUrl + path];
    await cloud.addRule({ when: { path: '/downloads/android' }, times: 0, do: { status: 302, headers: { Location } } });
    expect(await resolveDirectApkUrl(link)).toBe(isDirect ? Location : link);
  });
});

describe('an update of the phone app', () => {
  const apply = () => getUpdateAdapter().applyUpdate();

  test('signs out after the download, and takes the second installer when the first is missing', async () => {
    // Only the first start is refused, so the second call must carry the other action.
    phone.startActivity.mockRejectedValueOnce(new Error('No activity'));
    // Equal to the release, so the check after the installer counts the update as applied.
    phone.getInstalledVersion.mockResolvedValue('9.0.0');
    expect(await apply()).toBe(true);
    const [action, intent] = phone.startActivity.mock.calls[1]!;
    expect(action).toBe('android.intent.action.INSTALL_PACKAGE');
    expect(readFileSync(intent.data.replace('content://', '')).equals(APK)).toBe(true);
    expect(signOutBeforeAppUpdate).toHaveBeenCalledBefore(phone.startActivity);
  });

  // The last two values tell whether the user was signed out and how many pages opened. A corrupt
  // package fails before the sign-out, the others after it. Only the missing installer opens the
  // download page, because an unchanged version is reported without one.
  test.each([
    ['a corrupt package', () => publish(BODY), CORRUPT_APK_USER_MESSAGE, false, 0],
    ['an installer that was backed out of', () => {}, 'the old version is still here', true, 0],
    [
      'a package that is still older than the running code',
      () => phone.getInstalledVersion.mockResolvedValue('1.0.0'),
      'the old version is still here',
      true,
      0,
    ],
    [
      'no installer',
      () => phone.startActivity.mockRejectedValue(new Error('Not allowed')),
      'Allow installs from this app',
      true,
      1,
    ],
  ])('fails with %s', async (_, spoil, error, isSignedOut, pagesOpened) => {
    spoil();
    await expect(apply()).rejects.toThrow(error);
    expect(vi.mocked(signOutBeforeAppUpdate).mock.calls.length > 0).toBe(isSignedOut);
    expect(phone.openUrl).toHaveBeenCalledTimes(pagesOpened);
  });

  test('that is cancelled during the backup downloads nothing and signs nobody out', async () => {
    const service = new ApkUpdateService();
    // Runs up to its first await, the backup, and comes back with no download begun. The cancel
    // below can then be noticed only through the count of cancels.
    const outcome = service.downloadAndInstall(await updateService.checkForReinstall());
    await service.cancelDownload();
    expect((await outcome).error).toBe('Download cancelled');
    expect(signOutBeforeAppUpdate).not.toHaveBeenCalled();
  });

  test.each([
    ['Later', []],
    ['Update Now', ['Downloading Update', 'Update Failed']],
  ])('behind a prompt, answered with %s, tells %j', async (answer, told) => {
    // The package is broken on purpose, so that accepting the update ends in the failure message.
    publish(BODY);
    const titles: string[] = [];
    const unregister = registerActionSheet((request) => {
      // A request without content means that the sheet was closed, and there is no title to note.
      if (!request) return;
      titles.push(request.title);
      // Presses the button under test, or OK on the failure message, which would otherwise wait
      // for ever.
      answerActionSheet(request.buttons.find(({ text }) => [answer, 'OK'].includes(text)));
    });
    onTestFinished(unregister);
    await new ApkUpdateService().promptAndUpdate(await updateService.checkForReinstall());
    expect(titles).toEqual(['📲 Update Required', ...told]);
  });

  test('that the background check finds over the air is announced', async () => {
    // With no release to report, only the over-the-air client can cause the announcement.
    await cloud.configure({ release: null });
    const heard = vi.fn();
    onTestFinished(new NativeUpdateCoordinator().onUpdateAvailable(heard));
    phone.overTheAir.check.mockResolvedValue({ isAvailable: true });
    await updateService.checkWithThrottle();
    await expect.poll(() => heard).toHaveBeenCalledOnce();
  });

  test('from the store goes through the store', async () => {
    // Starting the phone again without the sideload source makes it one whose updates come from
    // the store.
    const { openUrl } = startPhone();
    await apply();
    expect(openUrl.mock.calls).toEqual([['market://details?id=com.vuno.pos']]);
    expect(await cloud.requests('/downloads/android')).toEqual([]);
  });

  // False first, as there is nothing to reload. Once the client has an update, the same call signs
  // out, then reloads and gives true.
  test('without a release comes over the air', async () => {
    await cloud.configure({ release: null });
    expect(await apply()).toBe(false);
    phone.overTheAir.check.mockResolvedValue({ isAvailable: true });
    expect(await apply()).toBe(true);
    expect(signOutBeforeAppUpdate).toHaveBeenCalledBefore(phone.overTheAir.reload);
  });

  test('is announced by the other sources when the policy hangs, and stays announced', async () => {
    const production = { version: '9.0.0', runtimeVersion: '9.0.0' };
    // The policy request never settles, while the other addresses answer with a manifest that
    // lists 9.0.0.
    resetDevice(({ path }) => (path.startsWith('/version') ? new Promise(() => {}) : { production }));
    // Must come before the check, so that its timeout is set on the fake clock and the 40 seconds
    // pass at once.
    vi.useFakeTimers();
    const coordinator = new NativeUpdateCoordinator();
    const check = coordinator.checkForUpdate();
    await vi.advanceTimersByTimeAsync(40_000);
    expect(await check).toMatchObject({ updateAvailable: true, latestVersion: '9.0.0' });
    // Now the sources find nothing. The forced check says so, but the plain one after it still
    // gives the earlier announcement.
    resetDevice(() => ({}));
    expect((await coordinator.checkForUpdate(true)).updateAvailable).toBe(false);
    expect(await coordinator.checkForUpdate()).toEqual(await check);
  });
});
