import { DAY_MS, HOUR_MS, toIso } from '#lib/time.ts';
import type { Cloud } from '../core/cloud.ts';

/** Times relative to the first start. Accra keeps UTC all year. */
export function createTimeline(cloud: Cloud) {
  const startMs = cloud.now();
  const daysAgo = (days: number, hour = 10): number => startMs - (startMs % DAY_MS) - days * DAY_MS + hour * HOUR_MS;
  return {
    startMs,
    daysAgo,
    dateIn: (days: number): string => toIso(daysAgo(-days)).slice(0, 10),
    /** Does `work` with the cloud's clock at that time. */
    at<T>(ms: number, work: () => T): T {
      const offset = cloud.clockOffsetMs;
      cloud.clockOffsetMs += ms - cloud.now();
      try {
        return work();
      } finally {
        cloud.clockOffsetMs = offset;
      }
    },
  };
}

export type Timeline = ReturnType<typeof createTimeline>;
