import { expect, test } from 'vitest';
import { DEMO_OUTLETS, useTestCloud } from '#tests/cloud.ts';

const cloud = useTestCloud();

test("an outlet's tenders are told to its members, and to nobody else", async () => {
  const till = await cloud.signIn('akosua');
  const ask = (storeId: string) => till.call('GET', `/payments/methods?store_id=${storeId}`);
  expect((await ask(till.storeId)).body).toMatchObject({
    allowed_methods: ['cash', 'cod', 'mobile_money', 'card'],
    ledger_enabled: ['cheque', 'mobile_money'],
  });
  expect((await ask(DEMO_OUTLETS.tafo.id)).status).toBe(403);
});
