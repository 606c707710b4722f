/*
 * Tests the relay between tabs in one process, with a stubbed document for visibility and a second
 * channel of the same name as the other tab. A channel does not hear its own messages, so `sent`
 * holds just what the relay posts.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '#lib/async.ts';
import { localDataEvents } from './events.ts';
import { relayDataEventsBetweenTabs } from './tab-relay.ts';

test("a hidden tab hears of another tab's writes once it is shown, in one event that it does not send back", async () => {
  const page = Object.assign(new EventTarget(), { visibilityState: 'hidden' });
  vi.stubGlobal('document', page);
  const otherTab = new BroadcastChannel('vuno-pos-data-events');
  const [heard, sent]: [string[][], string[][]] = [[], []];
  otherTab.onmessage = ({ data }) => sent.push(data);
  const stops = [relayDataEventsBetweenTabs(), localDataEvents.subscribe(({ tables }) => heard.push(tables))];
  onTestFinished(() => {
    for (const stop of stops) stop();
    otherTab.close();
    vi.unstubAllGlobals();
  });

  otherTab.postMessage(['sales', 'inventory']);
  otherTab.postMessage(['inventory', 'customers']);
  // Gives both messages time to arrive; without it the empty list would prove nothing.
  await sleep(50);
  expect(heard).toEqual([]);

  page.visibilityState = 'visible';
  page.dispatchEvent(new Event('visibilitychange'));
  await expect.poll(() => heard).toEqual([['sales', 'inventory', 'customers']]);

  localDataEvents.emit({ tables: ['orders'], source: 'local-write', reason: 'order-cancel' });
  // The one entry also shows that the event relayed before was not posted back.
  await expect.poll(() => sent).toEqual([['orders']]);
});
