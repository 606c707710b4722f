// `npm run bench -- --beside FOLDER`: what 1,000 pushed sales cost the cloud, beside the cloud of another commit, as
// `git worktree add` and `npm install` put it into that folder. Both answer each request in turn, and processor time is
// measured, so that whatever else the machine does slows them alike.
import { resolve } from 'node:path';
import { sumBy } from '#lib/values.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { downloadAndBootstrapStore } from '#services/sync/download/store/download-store.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, startTestCloud } from '#tests/cloud.ts';
import { switchDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { nodeDriver } from '#tests/node-driver.ts';
import { resetSession, signInAs } from '#tests/session.ts';
import { wireSyncEngine } from '../../src/start/sync.ts';
import { sellMany } from './backlog.ts';
import { processorMs } from './processor-time.ts';
import { UNWATCHED } from './rig.ts';

const SALES = 1000;
const ROUNDS = 6;
const SHOP = { products: 2000, customers: 1000, sales: 5000, days: 30 };

const storeId = DEMO_OUTLETS.adum.id;
const { id: cashierId, phone, passcode } = DEMO_PEOPLE.akosua;

/** The uploads of a till that was offline for all these sales. */
async function recordUploads(): Promise<{ device: string; uploads: any[] }> {
  const cloud = await startTestCloud(UNWATCHED);
  cloud.grow(SHOP);
  await switchDatabase(nodeDriver());
  const till = resetDevice(cloud.apiUrl);
  resetSession();
  wireSyncEngine();
  await signInAs('akosua', 'adum');
  await downloadAndBootstrapStore(storeId);
  till.setOnline(false);
  await sellMany(SALES, storeId, cashierId);
  till.setOnline(true);
  await triggerForegroundSync();
  const pushes = till.requests.filter(({ path, body }) => path === '/sync/push' && body.operations.length > 0);
  till.setOnline(false);
  await cloud.close();
  return {
    device: String(pushes[0]?.headers.get('X-Device-Id')),
    uploads: pushes.map(({ body: { feed: _, ...body } }) => body),
  };
}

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
  const { device, uploads } = await recordUploads();
  const folders = [resolve(other), process.cwd()];
  const least = folders.map(() => uploads.map(() => Infinity));
  for (let round = 0; round < ROUNDS; round++) {
    const clouds = await Promise.all(folders.map((folder) => openCloud(folder, device)));
    for (const [at, upload] of uploads.entries()) {
      for (const [which, cloud] of clouds.entries()) {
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
