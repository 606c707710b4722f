/*
 * Follows a cheque's photo from the device to the cloud. One test calls the upload directly, with
 * a failure and then a success. The other records a cheque offline, with the photo inside its
 * ledger row, and waits for the address to replace it on both sides.
 */
import { expect, test } from 'vitest';
import { getRow } from '#db/rows.ts';
import { DEMO_PEOPLE } from '#tests/cloud.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { demoCustomerId } from '../../../../cloud/demo/business.ts';
import { wireCatalog } from '../../../start/catalog.ts';
import { recordCreditTransaction } from '../ledger/ledger.ts';
import { parseChequeDetails } from './details.ts';
import { uploadChequePhoto } from './photo.ts';

const { cloud, storeId, setOnline, sync } = useSyncedDevice('akosua');
const photo = 'data:image/jpeg;base64,/9j/4AAQ';

test("a cashier's cheque photo gets an address, and a failed upload stops nothing", async () => {
  await cloud.addRule({ when: { path: '/media/upload' }, do: { status: 503 } });
  expect(await uploadChequePhoto(photo)).toBeNull();
  expect(await uploadChequePhoto(photo)).toMatch(/\/cheques\/\w+_cheque-\d+\.jpg$/);
});

test('the photo of a cheque taken offline goes up after a sync, and the cheque stays as it was', async () => {
  wireCatalog();
  setOnline(false);
  const chequeDetails = { cheque_number: '004513', amount_cents: 5000, status: 'pending', photo_url: photo };
  // The recorder has to be the person signed in, because a device uploads only the photos of
  // cheques its own user took.
  const taken = { chequeDetails, recordedBy: DEMO_PEOPLE.akosua.id };
  const { id } = await recordCreditTransaction(demoCustomerId('kofi'), storeId, -5000, 'cheque', taken);
  setOnline(true);
  await sync();

  // The other details are compared too, to show that only the photo's address changes.
  const uploaded = { ...chequeDetails, photo_url: expect.stringContaining('/cheques/') };
  const here = async () => parseChequeDetails((await getRow('credit_transactions', id))?.cheque_details);
  await expect.poll(here).toMatchObject(uploaded);
  // The address is queued only after the upload, so another sync has to succeed before the cloud's
  // row is read.
  await expect.poll(() => sync().then(() => true)).toBe(true);
  expect(parseChequeDetails((await cloud.row('credit_transactions', id)).cheque_details)).toMatchObject(uploaded);
});
