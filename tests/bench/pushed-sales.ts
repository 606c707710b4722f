// The uploads of a till that was offline for all its sales, for `beside.ts`.
import { parentPort, workerData } from 'node:worker_threads';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { downloadAndBootstrapStore } from '#services/sync/download/store/download-store.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, startTestCloud } from '#tests/cloud.ts';
import { switchDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { nodeDriver } from '#tests/node-driver.ts';
import { resetSession, signInAs } from '#tests/session.ts';
import { wireSyncEngine } from '../../src/start/sync.ts';
import { sellMany } from './backlog.ts';
import { UNWATCHED } from './rig.ts';

/**
 * Runs as a worker: it starts its own test cloud, signs a till in, sells while offline, lets one
 * sync push the sales, and posts the captured upload bodies to the thread that started it. The
 * order matters, since the store has to be downloaded before the till goes offline, and the sales
 * made before it comes back.
 */
const storeId = DEMO_OUTLETS.adum.id;

const cloud = await startTestCloud(UNWATCHED);
cloud.grow(workerData.shop);
await switchDatabase(nodeDriver());
const till = resetDevice(cloud.apiUrl);
resetSession();
wireSyncEngine();
await signInAs('akosua', 'adum');
await downloadAndBootstrapStore(storeId);
till.setOnline(false);
await sellMany(workerData.sales, storeId, DEMO_PEOPLE.akosua.id);
till.setOnline(true);
await triggerForegroundSync();
/**
 * Pushes without operations are dropped, so each upload carries at least one.
 */
const pushes = till.requests.filter(({ path, body }) => path === '/sync/push' && body.operations.length > 0);
till.setOnline(false);
await cloud.close();
parentPort?.postMessage({
  device: String(pushes[0]?.headers.get('X-Device-Id')),
  uploads: pushes.map(({ body: { feed: _, ...body } }) => body),
});
