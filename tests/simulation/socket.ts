// The socket between the cloud and one till: the cloud's real events, in order, some late, none while the line is down.
import { asRecord, type JsonRecord } from '#lib/values.ts';
import type { RealtimeEvent } from '#services/sync/socket/events.ts';
import { audiencesOfOutlet } from '../../cloud/core/audiences.ts';
import { deviceKeyOf } from '../../cloud/devices/admission.ts';
import { eventsOf } from '../../cloud/realtime/events.ts';
import type { Surroundings, Till } from './till.ts';

export function relayEvents(till: Till, { cloud: { cloud }, time, dice }: Surroundings, isAlive: () => boolean): void {
  let lastAt = 0;
  const stop = cloud.committed.subscribe(({ changes, deviceKey }) => {
    // A page that is gone ends its own subscription at the next commit.
    if (!isAlive()) return stop();
    const { storeId, line } = till;
    if (!line.isUp || (line.deviceId && deviceKey === deviceKeyOf(line.deviceId))) return;
    const audiences = audiencesOfOutlet(cloud.db, storeId);
    const all = changes.filter((change) => change.audiences.some((audience) => audiences.includes(audience)));
    // Put into text at once, so that a late event tells what was true at the commit.
    const sent = JSON.stringify(eventsOf({ cloud, storeId, all }));
    // Never earlier than the event before it: if one is due at 8000 ms, the next, drawn for 100
    // ms, also waits until 8000.
    lastAt = Math.max(lastAt, time.now + dice.between(5, dice.pick([100, 100, 100, 8000])));
    time.after(lastAt - time.now, () => {
      // The page or the line may have gone down since the event was sent, and then it is lost.
      if (!isAlive() || !line.isUp) return;
      const events: [RealtimeEvent, JsonRecord?][] = JSON.parse(sent);
      if (events.length > 0) time.note(till.name, `  hears ${events.map(([name]) => name).join(', ')}`);
      for (const [name, payload] of events) till.page.socketService.emit(name, asRecord(payload));
    });
  });
}
