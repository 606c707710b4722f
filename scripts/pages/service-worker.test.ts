/*
 * The worker's source is run as a function whose self, caches and fetch are fakes, and the test
 * then plays the browser. While it runs, the source registers its handlers, which ask and
 * tapNotice later call with hand-made events. Both wait for the work handed to waitUntil, so that
 * the tests see the cache and the windows in their final state.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';

const code = readFileSync('public/service-worker.js', 'utf8');

/** The worker on a device whose picture cache holds `room` entries more than the 400 it has. */
function startWorker({ room = 0, windows = [] as object[] }) {
  // Oldest first, the order in which keys() of a real cache lists what was put in.
  const stored = Array.from({ length: 400 }, (_, index) => `old-${index}`);
  const fetched: string[] = [];
  const cache = {
    // Nothing is ever found, so an asked picture has to be downloaded.
    match: async () => undefined,
    keys: async () => [...stored],
    delete: async (key: string) => stored.splice(stored.indexOf(key), 1),
    async put(url: string) {
      // With no room every write fails, however many entries are deleted before it.
      if (room === 0) throw new DOMException('The disk is full', 'QuotaExceededError');
      stored.push(url);
    },
  };
  const download = async (request: string | Request) => {
    fetched.push(String(request));
    // A constructed Response has the type "default" and the property is read-only, so an own
    // property gives it the type of an answer from another origin.
    return Object.defineProperty(new Response('picture'), 'type', { value: 'cors' });
  };
  const handlers: Record<string, (event: object) => void> = {};
  const self = {
    location: new URL('https://pos.test'),
    clients: { matchAll: async () => windows, openWindow: async (path: string) => `new window at ${path}` },
    addEventListener: (type: string, handler: (event: object) => void) => Object.assign(handlers, { [type]: handler }),
  };
  new Function('self', 'caches', 'fetch', code)(self, { open: async () => cache }, download);
  /** The answer, once the worker has done all that it does for it. */
  async function ask(url: string): Promise<Response> {
    const waits: Promise<unknown>[] = [];
    const waitUntil = (work: Promise<unknown>) => waits.push(work);
    // The promise's own resolve serves as respondWith, so it takes a response or a promise of one.
    // If the handler never answers, the test runs into its time limit.
    const answer = await new Promise<Response>((respondWith) =>
      handlers.fetch!({ request: new Request(url), respondWith, waitUntil }),
    );
    // The picture may be stored after the answer is given, and the tests count the entries.
    await Promise.all(waits);
    return answer;
  }
  const tapNotice = () => {
    const waits: Promise<unknown>[] = [];
    const notification = { close() {}, data: {} };
    handlers.notificationclick!({ notification, waitUntil: (work: Promise<unknown>) => waits.push(work) });
    // The last piece of work gives the path of the focused window, or the text from openWindow.
    return Promise.all(waits).then((results) => results.at(-1));
  };
  return { ask, stored, fetched, tapNotice };
}

test.each([
  ['a full disk keeps the pictures it has, and downloads a new one once', 0, 'old-0', 'old-399'],
  ['a new picture takes the place of the oldest', 1, 'old-1', 'https://imagekit.test/rice.png'],
])('%s', async (_, room, oldest, newest) => {
  const { ask, stored, fetched } = startWorker({ room });
  expect(await (await ask('https://imagekit.test/rice.png')).text()).toBe('picture');
  // With room, old-0 goes and the new address comes last, so the count stays at 400. On a full
  // disk old-0 must survive, and the single download shows that a failed write fetches nothing
  // again.
  expect([fetched.length, stored.length, stored[0], stored.at(-1)]).toEqual([1, 400, oldest, newest]);
});

test('a tapped notice brings the till that is open to the front, wherever it stands', async () => {
  const page = (path: string, frameType = 'top-level') => ({
    url: `https://pos.test${path}`,
    frameType,
    postMessage() {},
    focus: async () => path,
  });
  const tap = (...windows: object[]) => startWorker({ windows }).tapNotice();
  // The frame comes first in the list and still must be passed over, as it is no window of its
  // own.
  expect(await tap(page('/opus.html', 'nested'), page('/store'))).toBe('/store');
  expect(await tap(page('/store'), page('/'))).toBe('/');
  expect(await tap()).toBe('new window at /');
});
