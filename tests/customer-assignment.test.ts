/*
 * Drives the cover and transfer pages as a manager, then as a rep without the permission, in a
 * shop shared by both tests. The manager's test is one chain: the cover opened first causes the
 * later refusal, and is still open when the transfer has to close it.
 */
import { expect, test } from 'vitest';
import { DEMO_PEOPLE, demoCustomerId } from '#tests/cloud.ts';
import { goTo, press, sees } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop({ kwabena: 'adum', yaw: 'adum' });
const kofi = demoCustomerId('kofi');

test('a manager covers, is told of both halves of a batch, ends the cover and transfers', async () => {
  const page = await shop.openAs('kwabena', `/store/cover-customers?customerId=${kofi}`);
  const pickYaw = (name: string) => page.getByRole('combobox', { name }).selectOption({ label: DEMO_PEOPLE.yaw.name });
  await press(page, 'Start Leave Cover for 1 Customer');
  await sees(page, 'Pick a Sales Rep to cover.');
  await pickYaw('Covered by');
  await press(page, 'Annual Leave');
  // The same button is pressed again now that a rep and a reason are chosen; the first press had
  // to stop at the missing rep.
  await press(page, 'Start Leave Cover for 1 Customer');
  await sees(page, 'Covered by Yaw');

  await page.getByPlaceholder('Search customer or area').fill('');
  await page.getByText('Kofi Asante').click();
  await page.getByRole('checkbox', { name: 'Akua Donkor' }).check();
  // Kofi is already covered by Yaw and Akua is not, so a batch of 2 must split into 1 started and
  // 1 refused.
  await press(page, 'Start Leave Cover for 2 Customers');
  await sees(page, 'Temporary cover started for 1 customer with Yaw Darko');
  await sees(page, 'That Sales Rep already has an open cover on this customer.');
  await press(page, 'OK');

  await press(page, 'Active Covers · 2');
  await sees(page, 'Annual Leave / Vacation · 1 Week');
  await press(page, 'End Cover for Akua Donkor');
  await sees(page, '1 ACTIVE COVER');

  // The encoded spaces around the id must be trimmed, or the button below would not count 1
  // customer.
  await goTo(page, `/store/transfer-customer?customerId=%20${kofi}%20`);
  await pickYaw('New owner');
  await press(page, 'Permanently Transfer 1 Customer');
  await press(page, 'Transfer');
  await sees(page, 'Permanently transferred 1 customer to Yaw Darko');
  await press(page, 'History');
  await page.getByRole('row', { name: /Kofi Asante.*Store Pool → Yaw Darko/ }).waitFor();
  // Only Akua's cover was ended by hand, so an empty list shows that the transfer closed Kofi's.
  expect((await shop.cloud.rows('customer_service_covers')).filter((cover) => !cover.ends_at)).toEqual([]);
});

test("a rep who types a manager's address sees nobody's customers", async () => {
  const page = await shop.openAs('yaw', '/store/rep-customers');
  await sees(page, 'The Field Activities book needs the Sales Reps manage permission.');
  await goTo(page, `/store/transfer-customer?customerId=${kofi}`);
  await sees(page, 'Cover and transfer need the Sales Reps manage permission.');
  expect(await page.getByText('Kofi Asante').count()).toBe(0);
});
