import { expect, test } from 'vitest';
import { press, sees } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop({ kwabena: 'adum' });

test('a target that was typed stays while its manager stays, however the other tab was chosen', async () => {
  const page = await shop.openAs('kwabena', '/store/field-plan');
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
  await page.getByRole('textbox', { name: 'Date' }).fill('02/03/2026');
  await sees(page, 'That day is over. Choose today or a later one.');
  expect(await page.getByRole('combobox', { name: 'Add a stop' }).count()).toBe(0);
});
