import { setApiBaseUrl } from '#platform/api-base-url.ts';
import { getCachedNetworkStatus, setNetworkOnline } from '#platform/network.ts';
import { keyValueStorage, tabStorage } from '#platform/storage.ts';
import { clearApiRateLimitCooldown } from '#services/cloud/rate-limit.ts';
import { type Fetch, setApiFetch } from '#services/cloud/transport.ts';
import { type SnapshotImporter, setImporter } from '#services/sync/download/worker/importer.ts';

export interface SentRequest {
  method: string;
  /** Below the API's base, with its query. */
  path: string;
  headers: Headers;
  body: any;
}

export interface TestDevice {
  /** Every request that left the device, oldest first. */
  requests: SentRequest[];
  /** Offline, the network status says so and every request fails below HTTP. */
  setOnline(online: boolean): void;
}

/** A made-up cloud: answers a `Response`, or any other value as JSON with status 200. */
export type FakeCloud = (request: SentRequest, signal: AbortSignal) => unknown;

/** Node has no worker for it. It is loaded only for a test that downloads. */
function importerHere(fetch: Fetch): SnapshotImporter {
  const loading = import('#services/sync/download/receiving/receive-and-save.ts').then(({ importerOver }) =>
    importerOver(fetch),
  );
  return {
    receive: async (...request) => (await loading).receive(...request),
    save: async (...rows) => (await loading).save(...rows),
    end: () => void loading.then((importer) => importer.end()),
  };
}

/**
 * A device fresh from the box: nothing stored, online, no cool-down. `cloud` is the base URL of a running API,
 * or a function that answers in its place. Call it before each test.
 */
export function resetDevice(cloud: string | FakeCloud = () => new Response('Not found', { status: 404 })): TestDevice {
  const baseUrl = typeof cloud === 'string' ? cloud : 'https://cloud.test/api';
  const requests: SentRequest[] = [];
  const send: Fetch = async (url, init) => {
    if (!getCachedNetworkStatus().isOnline) throw new TypeError('Failed to fetch');
    const request = {
      method: init.method!,
      path: url.slice(baseUrl.length),
      headers: new Headers(init.headers),
      body: typeof init.body === 'string' ? JSON.parse(init.body) : (init.body ?? undefined),
    };
    requests.push(request);
    if (typeof cloud === 'string') return fetch(url, init);
    const answer = await cloud(request, init.signal!);
    return answer instanceof Response ? answer : Response.json(answer ?? null);
  };

  keyValueStorage.clear();
  tabStorage.clear();
  clearApiRateLimitCooldown();
  setApiBaseUrl(baseUrl);
  setApiFetch(send);
  setImporter(() => importerHere(send));
  setNetworkOnline(true);
  return { requests, setOnline: setNetworkOnline };
}
