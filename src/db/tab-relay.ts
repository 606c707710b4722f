// The tabs of a browser share one file, so what one of them writes, the others' screens must read again.
import { localDataEvents } from './events.ts';

/** The reason of what another tab has written. */
export const OTHER_TAB = 'other-tab';

/** Tells the other tabs which tables this one changed, and repeats here what they say. Returns how to stop. */
export function relayDataEventsBetweenTabs(): () => void {
  const channel = new BroadcastChannel('vuno-pos-data-events');
  const unseen = new Set<string>();

  // A hidden tab waits until it is shown: its reading would take the file from the tab that is selling.
  function announceUnseen(): void {
    if (document.visibilityState === 'hidden') return;
    const tables = [...unseen];
    unseen.clear();
    localDataEvents.emit({ tables, source: 'background-sync', reason: OTHER_TAB });
  }

  channel.onmessage = ({ data: tables }: MessageEvent<string[]>) => {
    for (const table of tables) unseen.add(table);
    announceUnseen();
  };
  document.addEventListener('visibilitychange', announceUnseen);
  const unsubscribe = localDataEvents.subscribe(({ tables, reason }) => {
    if (reason !== OTHER_TAB) channel.postMessage(tables);
  });

  return () => {
    unsubscribe();
    document.removeEventListener('visibilitychange', announceUnseen);
    channel.close();
  };
}
