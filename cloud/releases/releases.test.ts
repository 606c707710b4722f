/*
 * Puts one small installer into a temporary folder and checks that the list names it and that a
 * part of it can be fetched.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { useTestCloud } from '#tests/cloud.ts';

const cloud = useTestCloud();

test('the installers that are published are listed and can be fetched, a broken download from where it stopped', async () => {
  const releases_folder = mkdtempSync(join(tmpdir(), 'releases-'));
  onTestFinished(() => rmSync(releases_folder, { recursive: true }));
  writeFileSync(join(releases_folder, 'tavo-pos.exe'), 'installer');
  await cloud.configure({ releases_folder, release: { version: '9.0.0' } });

  const { channels } = await cloud.succeed('GET', '/releases/downloads.json');
  // Only the `.exe` was written, so the other three systems must not appear.
  expect(channels.production.apps).toEqual({ windows: { version: '9.0.0' } });
  const fetched = async (os: string) => {
    // The file holds the 9 bytes of `installer`; from byte 7 on, `er` is left. There is no file
    // for `mac`, hence the 404.
    const answer = await cloud.call('GET', `/downloads/desktop-host?os=${os}`, undefined, { Range: 'bytes=7-' });
    return answer.status === 206 ? answer.body : answer.status;
  };
  expect([await fetched('win'), await fetched('mac')]).toEqual(['er', 404]);
});
