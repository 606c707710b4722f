/*
 * Sets goals and routes on the field plan page as a manager would, and checks what is kept,
 * refused or overruled. The first test leaves a typed goal unsaved, the second looks at days and
 * months that are over, and the third has two managers save the same goal one after the other.
 */
import { expect, test } from 'vitest';
import { goTo, press, sees } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum', kwabena: 'adum' });

test('a target that was typed stays while its manager stays, however the other tab was chosen', async () => {
  const page = await shop.openAs('kwabena', '/store/field-plan');
  // Accepts either role, so the check for a second question can't miss one that is shown as the
  // other kind of dialog.
  const question = page.getByRole('dialog').or(page.getByRole('alertdialog'));
  const visits = page.getByRole('textbox', { name: /visits/i }).first();
  await visits.fill('77');
  await sees(page, 'Unsaved changes');
  const choose = [
    () => page.getByRole('tab', { name: 'Route targets' }).click(),
    () => page.getByRole('tab', { name: 'Team targets' }).press('ArrowRight'),
  ];
  for (const leave of choose) {
    await leave();
    await press(page, 'Stay');
    await question.waitFor({ state: 'detached' });
    // count() doesn't wait, so the pause gives a question that comes back late the time to show
    // itself.
    await page.waitForTimeout(300);
    expect(await question.count()).toBe(0);
    expect(await visits.inputValue()).toBe('77');
  }
  await page.getByRole('tab', { name: 'Route targets' }).click();
  await press(page, 'Leave');
  await page.getByRole('tab', { name: 'Route targets', selected: true }).waitFor();
});

test('a date that is over cannot be planned any more, and a month that is over only be looked at', async () => {
  const page = await shop.openAs('kwabena', '/store/field-plan');
  await press(page, 'Previous month');
  await sees(page, /is over, so its targets stay as they were/);
  expect(
    await page
      .getByRole('textbox', { name: /visits goal/ })
      .first()
      .isDisabled(),
  ).toBe(true);

  await page.getByRole('tab', { name: 'Route targets' }).click();
  await page.getByRole('radio', { name: 'Specific date' }).click();
  await page.getByRole('combobox', { name: 'Add a stop' }).waitFor();
  // 2 March 2026, day first. The stop chooser stood there before, so its absence afterwards is due
  // to the date.
  await page.getByRole('textbox', { name: 'Date' }).fill('02/03/2026');
  await sees(page, 'That day is over. Choose today or a later one.');
  expect(await page.getByRole('combobox', { name: 'Add a stop' }).count()).toBe(0);
});

test('of two managers who set one goal, the first to save reads what counts', async () => {
  // Both pages are open before either saves, so neither manager has seen the other's goal.
  const [his, hers] = [
    await shop.openAs('kwabena', '/store/field-plan'),
    await shop.openAs('abena', '/store/field-plan'),
  ];
  const visits = (page: typeof his) => page.getByRole('textbox', { name: 'Team default visits goal' });
  await visits(hers).fill('88');
  await visits(his).fill('77');
  // The order decides the outcome: his 77 is saved first, and her 88 replaces it, so the message
  // goes to him.
  for (const page of [his, hers]) {
    await press(page, 'Save targets');
    await sees(page, /Targets saved/);
  }
  await goTo(his, '/messages');
  await his.getByText('a later change counts').first().click();
  await sees(his, 'You set the visits goal to 77. Abena Boateng set it to 88 after that');
});
