/*
 * Sets up a price book, a partner, a member and a coupon in the merchant pages, then sells to that
 * member twice: once with the book active and once after it is switched off. The order of the
 * setup matters, since the partner form picks the book by name and the coupon is made on the saved
 * partner. Both sales run in the same page, and the cloud's rows confirm the amounts.
 */
import { expect, test } from 'vitest';
import { addToCart, chooseCustomer, finishSale, goTo, openPayment, press, sees, syncByKey } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum' });
const rice = 'Perfumed rice 1 kg';

test('a new partner gets a book, a member and a coupon, and the till charges by them', async () => {
  const page = await shop.openAs('abena', '/merchant/price-books');
  const box = (name: string) => page.getByRole('textbox', { name, exact: true });
  await press(page, 'New price book');
  await box('Name').fill('Staff');
  await press(page, 'Save');
  await press(page, 'Open prices for Staff');
  await page.getByRole('searchbox').fill(rice);
  await page.getByRole('checkbox', { name: rice }).click();
  await press(page, 'Edit prices (1)');
  const cell = page.getByRole('textbox', { name: /^Book price for/ }).first();
  await cell.pressSequentially('1 000');
  await sees(page, '= 1,000.00');
  await sees(page, 'Above public');
  await cell.fill('50');
  await press(page, 'Review changes');
  await sees(page, 'was public price');
  await press(page, 'Save book prices');
  await sees(page, 'Open-ended · 1 price row');

  await goTo(page, '/partners');
  await press(page, 'New partner');
  await box('Name').fill('Asafo Teachers');
  await page.getByRole('combobox', { name: 'Price book' }).selectOption({ label: 'Staff' });
  await box('Minimum order').fill('100');
  await box('Notices').fill('Ask for the staff card');
  // A double click must still save one partner; the row count at the end of the setup checks it.
  await page.getByRole('button', { name: 'Save partner' }).dblclick();
  await page.getByRole('tab', { name: 'Members' }).click();
  await page.getByRole('searchbox').fill('Boadi');
  await press(page, 'Add Boadi Guest House');
  await sees(page, 'is already a member of Kumasi Hospitality Group');
  await press(page, 'Move');
  await page.getByRole('button', { name: 'Remove Boadi Guest House' }).waitFor();
  await page.getByRole('tab', { name: 'Benefits' }).click();
  await press(page, 'New coupon');
  await box('Code').fill('term90');
  await box('Percent off').fill('90');
  await press(page, 'Create coupon');
  await sees(page, '90% off · On');
  expect(await shop.cloud.rows('partners', { name: 'Asafo Teachers' })).toHaveLength(1);

  await goTo(page, '/store');
  // The first await yields the sync request, the second its answer. Without both, the cart could
  // be filled before the till has fetched the partner, book and coupon.
  await (await syncByKey(page)).response();
  await addToCart(page, rice);
  await chooseCustomer(page, 'Boadi Guest House');
  await openPayment(page);
  await sees(page, 'Ask for the staff card');
  // One pack at the book price of 50.00 against a minimum of 100.00 leaves 50.00 to add. This is a
  // notice and no bar: the sale below completes with that one pack.
  await sees(page, 'The minimum order for Asafo Teachers is ₵100.00. Add ₵50.00 more.');
  await press(page, 'Add coupon');
  // Created as term90 and entered here in capitals, so matching must not depend on case.
  await box('Coupon code').fill('TERM90');
  await press(page, 'Apply coupon');
  await page.getByRole('button', { name: /^Remove coupon TERM90/ }).waitFor();
  await press(page, 'Complete sale');
  await finishSale(page);

  const sold = () => shop.cloud.rows('sales').then((sales) => sales.filter((sale) => sale.partner_id));
  await expect.poll(sold).toHaveLength(1);
  const [sale] = await sold();
  expect(sale.discount_cents).toBeGreaterThan(0);
  // Amounts are in hundredths: what was paid and what the coupon took off add up to 5000, the
  // book's 50.00, and not the public price.
  expect(sale.total_cents + sale.discount_cents).toBe(5000);
  await goTo(page, '/partners/sales');
  await sees(page, /^1 \w+ × ₵50\.00$/);

  // Without a price book the partner still has its coupons.
  const [book] = await shop.cloud.rows('price_books', { name: 'Staff' });
  await shop.cloud.change('price_books', 'update', { id: book.id, is_active: false });
  await goTo(page, '/store');
  await (await syncByKey(page)).response();
  await addToCart(page, rice);
  await chooseCustomer(page, 'Boadi Guest House');
  await openPayment(page);
  await press(page, 'Add coupon');
  await box('Coupon code').fill('TERM90');
  await press(page, 'Apply coupon');
  await page.getByRole('button', { name: /^Remove coupon TERM90/ }).waitFor();
  await press(page, 'Complete sale');
  await finishSale(page);
  // The public price is 32.00, so 90% off leaves 3200 - 2880 = 320. With the book inactive the
  // sale carries no partner_id, which also sets it apart from the first one.
  await expect.poll(() => shop.cloud.rows('sales', { total_cents: 320, partner_id: null })).toHaveLength(1);
});
