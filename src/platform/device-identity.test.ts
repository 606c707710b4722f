/*
 * Pins the shape of a device's identity: a fingerprint that never changes, followed by a label
 * that may.
 */
import { beforeEach, expect, test } from 'vitest';
import { ensureDeviceLabel, getOrCreateDeviceId, saveDeviceLabel } from './device-identity.ts';
import { requireLabeledDeviceId } from './offered.ts';
import { keyValueStorage } from './storage.ts';

beforeEach(() => keyValueStorage.clear());

test('a device gets one fingerprint, however many ask first, and keeps it under every label', async () => {
  // The expected ending shows what becomes of a stored id: "a1-b2" loses its dash, turns to
  // capitals and is filled up with X to six characters.
  keyValueStorage.setItem('web_device_id', 'a1-b2');
  // Both calls start before either has finished, so they must share one result.
  const [fingerprint, second] = await Promise.all([getOrCreateDeviceId(), getOrCreateDeviceId()]);
  expect(fingerprint).toMatch(/^[A-Z0-9]{6}_A1B2XX$/);
  expect(second).toBe(fingerprint);
  await expect(requireLabeledDeviceId()).rejects.toThrow('Device label is required.');
  // Without its dash this has two characters, one too few.
  await expect(saveDeviceLabel('a-b')).rejects.toThrow('Label must be 3-7 letters or numbers.');
  expect((await saveDeviceLabel(' ab-12 ')).deviceId).toBe(`${fingerprint}_AB12`);
  await saveDeviceLabel('frontcounter');
  // The saved label, cut to seven characters, wins over the offered prefix.
  expect((await ensureDeviceLabel('Osu')).deviceId).toBe(`${fingerprint}_FRONTCO`);
});

test.each([
  [undefined, /^WEB[0-9A-F]{4}$/],
  ['Kumasi Central', /^KUM[0-9A-F]{4}$/],
])('the automatic label for %s keeps its random digits', async (prefix, label) => {
  expect((await ensureDeviceLabel(prefix)).label).toMatch(label);
});
