// A shop's very first visit, over a line that the page and its service worker must share.
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { setTimeout } from 'node:timers/promises';
import { launchBrowser } from '#tests/browser.ts';
import { addToCart, payCash, signIn } from '#tests/steps.ts';
import { startShop } from '#tests/till.ts';
import type { Seed } from '../../cloud/demo/seed.ts';
import { localAddress } from '../../scripts/pages/local-site.ts';
import { type Figure, seconds } from './report.ts';
import { type Rig, UNWATCHED } from './rig.ts';

/**
 * 256 kbit/s is 256 bits a millisecond, or 32 bytes. A full packet of 1460 bytes therefore takes
 * about 45.6 ms.
 */
const BYTES_PER_MS = 256 / 8;
const PACKET_BYTES = 1460;

/** The browser's own throttle leaves the service worker out. */
async function openSlowLine(port: number) {
  // When the line will have finished all that is booked on it so far. Every connection reads and
  // moves this one value, which is what makes them share the speed instead of each getting all of
  // it.
  let freeAt = 0;
  async function carry(from: Socket, to: Socket) {
    for await (const bytes of from as AsyncIterable<Buffer>) {
      for (let at = 0; at < bytes.length && !to.destroyed; at += PACKET_BYTES) {
        const packet = bytes.subarray(at, at + PACKET_BYTES);
        // An idle line starts now, a busy one after the last booking. Two full packets that come
        // together on two connections arrive after about 45.6 and 91.3 ms. The slot is booked
        // before the wait, so no other connection can take it meanwhile.
        freeAt = Math.max(freeAt, performance.now()) + packet.length / BYTES_PER_MS;
        await setTimeout(freeAt - performance.now());
        to.write(packet);
      }
    }
    to.end();
  }
  const line = createServer((near) => {
    const far = connect(port, '127.0.0.1');
    // Only what comes back from the cloud is slowed; requests go up at full speed. Either side's
    // failure closes the other.
    near.on('error', () => far.destroy()).pipe(far);
    carry(far, near).catch(() => near.destroy());
  });
  await new Promise<void>((resolve) => line.listen(0, '127.0.0.1', resolve));
  return line;
}

interface Shop {
  seed: Seed;
  /** Over half a year. */
  sales?: number;
}

async function timeFirstSale(site: string, { seed, sales }: Shop, shop: string, target: number): Promise<Figure> {
  const { cloud } = await startShop(site, { seed, ...UNWATCHED });
  if (sales) cloud.grow({ sales });
  const line = await openSlowLine(cloud.port);
  const browser = await launchBrowser();
  try {
    const page = await browser.newPage({ viewport: { width: 1366, height: 768 }, reducedMotion: 'reduce' });
    page.setDefaultTimeout(300_000);
    const began = performance.now();
    await page.goto(`${localAddress((line.address() as AddressInfo).port)}/auth/login`);
    await signIn(page, 'akosua');
    const signedIn = performance.now() - began;
    await addToCart(page, 'Perfumed rice 1 kg');
    await payCash(page);
    const value = (performance.now() - began) / 1000;
    const note = `${shop}; at the register after ${seconds(signedIn)}`;
    return { what: 'First visit to first sale, 256 kbit/s', value, unit: 's', target, note };
  } finally {
    await browser.close();
    // Closing the server only stops new connections, so the browser goes first and takes its open
    // ones with it.
    line.close();
    await cloud.close();
  }
}

/**
 * Each run is awaited before the next begins, so they never compete for the machine.
 */
export const slowFirstSale = async ({ site }: Rig): Promise<Figure[]> => [
  await timeFirstSale(site, { seed: 'demo' }, 'the demo shop', 30),
  await timeFirstSale(site, { seed: 'demo', sales: 5000 }, 'with 5,000 sales more', 40),
  await timeFirstSale(site, { seed: 'trading' }, 'with two months of trade', 42),
];
