// `npm run bench -- --beside FOLDER`: what 1,000 pushed sales cost the cloud, beside the cloud of another commit, as
// `git worktree add` and `npm install` put it into that folder. Both answer each request in turn, and processor time is
// measured, so that whatever else the machine does slows them alike.
import { once } from 'node:events';
import { resolve } from 'node:path';
import { Worker } from 'node:worker_threads';
import { sumBy } from '#lib/values.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE } from '#tests/cloud.ts';
import { processorMs } from './processor-time.ts';

const SALES = 1000;
/** A cloud runs for weeks, and is fast only after the first ten thousand. */
const ROUNDS = 20;
const SHOP = { products: 2000, customers: 1000, sales: 5000, days: 30 };

const storeId = DEMO_OUTLETS.adum.id;
const { phone, passcode } = DEMO_PEOPLE.akosua;

/** A cloud of the commit in that folder, which answers an upload and tells the milliseconds that it took. */
async function openCloud(folder: string, device: string) {
  const { startCloud } = await import(`${folder}/cloud/server.ts`);
  const { growDemoBusiness } = await import(`${folder}/cloud/demo/grow.ts`);
  const running = await startCloud({ dataFile: ':memory:', test: true });
  growDemoBusiness(running.cloud, SHOP);
  const headers: Record<string, string> = {
    'Content-Type': 'application/json',
    'X-Device-Id': device,
    'X-Store-Id': storeId,
    'X-Max-Store-Protocol-Version': '1',
    'X-Stock-Authority-Capability': 'balances_v1',
  };
  const call = async (path: string, body: object) => {
    const request = new Request(`${running.url}/api${path}`, { method: 'POST', headers, body: JSON.stringify(body) });
    const began = processorMs();
    const answer = await (await running.fetch(request)).text();
    return { answer: JSON.parse(answer), ms: processorMs() - began };
  };
  const { token } = (await call('/auth/login-passcode', { phone, passcode, storeId })).answer;
  headers.Authorization = `Bearer ${token}`;
  const { outbox_author_token } = (await call('/sync/schema-handshake', {})).answer;
  return {
    async push(upload: any): Promise<number> {
      const operations = upload.operations.map((each: object) => ({ ...each, outbox_author_token }));
      const { answer, ms } = await call('/sync/push', { ...upload, operations });
      const refused = answer.results?.find(({ success }: { success: boolean }) => !success) ?? !answer.results;
      if (refused) throw new Error(`${folder} refuses a sale: ${JSON.stringify(answer).slice(0, 500)}`);
      return ms;
    },
    close: () => running.close(),
  };
}

export async function comparePushes(other: string): Promise<void> {
  const log = console.log;
  Object.assign(console, { log: () => {}, info: () => {}, debug: () => {}, warn: () => {} });
  // In a thread of its own: a program that has also run this folder's till runs its cloud more slowly.
  const till = new Worker(new URL('./pushed-sales.ts', import.meta.url), {
    workerData: { sales: SALES, shop: SHOP },
    stdout: true,
    stderr: true,
  });
  const [{ device, uploads }] = await once(till, 'message');
  await till.terminate();
  const folders = [resolve(other), process.cwd()];
  const least: number[][] = folders.map(() => uploads.map(() => Infinity));
  for (let round = 0; round < ROUNDS; round++) {
    const clouds = await Promise.all(folders.map((folder) => openCloud(folder, device)));
    for (const [at, upload] of uploads.entries()) {
      const turns = [...clouds.entries()];
      // Whoever comes second finds its memory taken by the first.
      for (const [which, cloud] of (at + round) % 2 === 0 ? turns : turns.reverse()) {
        const ms = await cloud.push(upload);
        const best = least[which];
        // The first round warms up.
        if (best && round > 0) best[at] = Math.min(best[at] ?? ms, ms);
      }
    }
    for (const cloud of clouds) await cloud.close();
  }
  for (const [which, folder] of folders.entries())
    log(`${Math.round(sumBy(least[which] ?? [], (ms) => ms))} ms for ${SALES} pushed sales: ${folder}`);
}
