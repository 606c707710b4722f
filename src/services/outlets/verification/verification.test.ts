/*
 * Runs the handing in of papers, the business profile calls and the product limit against a test
 * cloud, with real blobs as the picked files. Each test starts from a reset device and session,
 * signed in as abena, with the business at 'not_started'. Tests then bend the cloud through rules,
 * direct changes to its database or a shifted clock, and check both what the caller gets and what
 * the cloud has received or stored. JPEG encoding is mocked, so the size of a compressed photo is
 * known beforehand.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { apiClient } from '#services/cloud/api-client.ts';
import {
  deleteBusinessDocument,
  getBusinessDetail,
  getBusinessDocumentUrl,
  registerBusinessDocument,
  saveBusinessIdentity,
  updateBusinessProfile,
} from '#services/cloud/business/profile.ts';
import { apiHooks } from '#services/cloud/hooks.ts';
import { DEMO_BUSINESS, useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { resetSession, signInAs } from '#tests/session.ts';
import { submitBusinessDocument } from './business-papers.ts';
import { assertCanAddPersonalProduct, getIdentitySummary, uploadAndRegisterPhotoId } from './identity.ts';
import { uploadKycDocument } from './kyc-upload.ts';

/**
 * The start counts towards the size, so fileOf(1) is exactly 1024 bytes. It also decides whether
 * the content passes as a paper: '%PDF-' does, 'PK' does not.
 */
const fileOf = (kb: number, start = '%PDF-') =>
  URL.createObjectURL(new Blob([start, new Uint8Array(Math.round(kb * 1024) - start.length).fill(7)]));

// Node has no canvas: every photo comes out at 300 KB.
vi.mock('#platform/images/encode-jpeg.ts', () => ({ encodeJpeg: async () => fileOf(300) }));

const cloud = useTestCloud();
useTestDatabase();
const { id } = DEMO_BUSINESS;
const PDF = { fileName: 'card.pdf', mimeType: 'application/pdf' };

/**
 * Writes straight to the cloud's database, so a test can put the business in a status without
 * going through the calls that lead there.
 */
const setStatus = (status: string) =>
  cloud.cloud.db.run('UPDATE merchants SET kyc_status = ? WHERE id = ?', status, id);

// The order matters: the device has to know the cloud's address, and the old session has to be
// gone, before abena signs in.
beforeEach(async () => {
  resetDevice(cloud.apiUrl);
  resetSession();
  await signInAs('abena');
  setStatus('not_started');
});

// The first two rows sit at the limit of 1024 KB and keep their name and type; the 0.4 KB over is
// forgiven for a PDF. The others exceed it and become JPEGs. 'scan' has neither a type nor an
// extension, so it is treated as an image although its bytes begin like a PDF.
test.each([
  [1024.4, PDF, PDF],
  [1024, { fileName: 'id.png', mimeType: 'image/png' }, { fileName: 'id.png', mimeType: 'image/png' }],
  [1100, { fileName: 'id.front.png', mimeType: 'image/png' }, { fileName: 'id.front.jpg', mimeType: 'image/jpeg' }],
  [1100, { fileName: 'scan' }, { fileName: 'scan.jpg' }],
  [1100, { fileName: '.png' }, { fileName: expect.stringMatching(/^photo_id-\d+\.jpg$/) }],
])('a file of %d KB picked as %o is sent as %o', async (kb, picked, sent) => {
  expect(await uploadKycDocument(id, fileOf(kb), 'photo_id', picked)).toMatchObject(sent);
});

// The first two are refused for their size alone, the second being known as a PDF by its
// upper-case extension. The third fails in compression, as the mocked 300 KB stays above the 200
// KB allowed.
test.each([
  [1025, PDF, 'This file is too large. Maximum allowed is 1MB. Please try a different file.'],
  [2048, { fileName: 'CARD.PDF', maxSizeKB: 1536 }, 'Maximum allowed is 1.5MB.'],
  [900, { fileName: 'id.jpg', maxSizeKB: 200 }, "We couldn't compress this image under 200KB."],
])('a file of %d KB picked as %o is refused before anything is sent', async (kb, picked, message) => {
  await expect(submitBusinessDocument(id, 'photo_id', fileOf(kb), picked)).rejects.toThrow(message);
  expect(await cloud.requests('/media/upload')).toEqual([]);
});

test('neither a text named as a photo nor half an upload is handed in', async () => {
  const picked = { fileName: 'id.png', mimeType: 'image/png' };
  await expect(submitBusinessDocument(id, 'photo_id', fileOf(1, 'PK'), picked)).rejects.toThrow('neither a photo');
  expect(await cloud.requests('/media/upload')).toEqual([]);
  // Here the paper itself is fine and the upload breaks off. Registration comes after the upload,
  // so no row may appear.
  await cloud.addRule({ when: { path: '/media/upload' }, do: { drop: 'before' } });
  await expect(submitBusinessDocument(id, 'photo_id', fileOf(1), PDF)).rejects.toThrow('did not get through');
  expect(await cloud.rows('business_documents')).toEqual([]);
});

test('a refused permit ends the session', async () => {
  const ended = vi.spyOn(apiHooks, 'invalidateSessionAndPrompt').mockResolvedValue();
  await cloud.addRule({ when: { path: '/merchants/*/imagekit-auth' }, times: 0, do: { status: 401 } });
  const failure = { code: 'KYC_AUTH_FAILED', statusCode: 401 };
  await expect(uploadKycDocument(id, fileOf(1), 'photo_id', PDF)).rejects.toMatchObject(failure);
  expect(ended.mock.calls).toMatchObject([[{ source: 'kyc-imagekit-auth' }]]);
  ended.mockRestore();
});

test('a paper is handed in, replaced, seen only through its short-lived link, and removed', async () => {
  await submitBusinessDocument(id, 'photo_id', fileOf(1), PDF);
  const picked = { fileName: 'id.png', mimeType: 'image/png' };
  // The photo is over the limit, so a JPEG of 300 KB is sent, yet the paper stays listed under the
  // picked name and type. The size fetched below shows that the smaller copy was stored.
  const { id: paperId = '' } = await submitBusinessDocument(id, 'photo_id', fileOf(1100), picked);
  expect(await getBusinessDetail(id)).toMatchObject({
    merchant: { kyc_status: 'pending' },
    documents: [{ id: paperId, original_filename: 'id.png', mime_type: 'image/png' }],
  });

  const { url } = await getBusinessDocumentUrl(id, paperId);
  expect((await (await fetch(url)).blob()).size).toBe(300 * 1024);
  // Knowing the stored key is not enough: asked for without the link, the file is not found.
  const { file_key } = await cloud.row('business_documents', paperId);
  expect((await fetch(`${cloud.apiUrl}/media/files${file_key}`)).status).toBe(404);
  // Moves the cloud's clock 301 seconds ahead, after which the same link no longer works.
  cloud.cloud.clockOffsetMs += 301_000;
  expect((await fetch(url)).status).toBe(404);

  expect(await deleteBusinessDocument(id, paperId)).toMatchObject({ kyc_status: 'not_started', documents: [] });
});

test('two people who correct the business keep both corrections, and an emptied tax number is gone', async () => {
  const blank = { entityType: 'business', legalName: '', tin: '' } as const;
  const loaded = await saveBusinessIdentity(id, { ...blank, entityType: 'individual' }, { ...blank, tin: 'C1' });
  await saveBusinessIdentity(id, loaded, { ...loaded, legalName: 'Abena Provisions Ltd' });
  // Starts again from the same loaded values, whose legal name is still blank, as a second
  // person's form would. Only the tax number differs from them, so the legal name saved in between
  // has to survive, and the single space has to end as an empty text.
  const saved = await saveBusinessIdentity(id, loaded, { ...loaded, tin: ' ' });
  expect(saved).toMatchObject({ ...blank, legalName: 'Abena Provisions Ltd' });
});

test("the cloud refuses a cashier, somebody else's file, and changes to a verified business", async () => {
  const { id: paperId } = await submitBusinessDocument(id, 'photo_id', fileOf(1), PDF);
  const cashier = await cloud.signIn('akosua');
  for (const [method, path] of [
    ['PATCH', ''],
    ['POST', '/documents'],
    ['GET', `/documents/${paperId}/url`],
    ['DELETE', `/documents/${paperId}`],
  ] as const)
    expect((await cashier.call(method, `/merchants/${id}${path}`)).status, method).toBe(403);

  // This file belongs to the user's own identity, so its key must not be accepted as a paper of
  // the business.
  await uploadAndRegisterPhotoId(fileOf(1), PDF);
  const file_key = String((await cloud.rows('identity_documents'))[0]?.file_key);
  const paper = { doc_type: 'other', file_key, original_filename: 'x', mime_type: null };
  await expect(registerBusinessDocument(id, paper)).rejects.toThrow('not uploaded for this business');

  setStatus('approved');
  await expect(updateBusinessProfile(id, { tin: 'C1' })).rejects.toThrow('is verified');
  // Verification locks the tax number but not the name, which can still be changed.
  expect(await apiClient.patch(`/merchants/${id}`, { name: 'Abena & Co' })).toMatchObject({ name: 'Abena & Co' });
});

test('a personal account stops at its limit until it has a photo ID, and a failed check stops nobody', async () => {
  // The signed-in abena is not held to the limit, even at 500 products; akosua below is.
  expect(await assertCanAddPersonalProduct(500)).toEqual({ ok: true });
  resetSession();
  await signInAs('akosua');
  expect(await assertCanAddPersonalProduct(9)).toEqual({ ok: true });
  expect(await assertCanAddPersonalProduct(10)).toEqual({ ok: false, message: expect.stringContaining('up to 10') });
  // The same count of 10 that was refused a moment ago now passes, because the summary cannot be
  // read.
  await cloud.addRule({ when: { path: '/auth/identity-summary' }, do: { status: 500 } });
  expect(await assertCanAddPersonalProduct(10)).toEqual({ ok: true });

  await uploadAndRegisterPhotoId(fileOf(1), PDF);
  await uploadAndRegisterPhotoId(fileOf(1), { fileName: 'passport.pdf' });
  // The match covers the length of the list too, so the second photo ID has to have replaced the
  // first.
  expect((await getIdentitySummary()).documents).toMatchObject([{ original_filename: 'passport.pdf' }]);
  expect(await assertCanAddPersonalProduct(10)).toEqual({ ok: true });
});
