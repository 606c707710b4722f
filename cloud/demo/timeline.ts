import { DAY_MS, HOUR_MS, toIso } from '#lib/time.ts';
import type { Cloud } from '../core/cloud.ts';

/** Times relative to the first start. Accra keeps UTC all year. */
export function createTimeline(cloud: Cloud) {
  const startMs = cloud.now();
  const daysAgo = (days: number, hour = 10): number => startMs - (startMs % DAY_MS) - days * DAY_MS + hour * HOUR_MS;
  const plans: { ms: number; work: () => unknown }[] = [];

  /** Does `work` with the cloud's clock at that time. */
  function at<T>(ms: number, work: () => T): T {
    const offset = cloud.clockOffsetMs;
    cloud.clockOffsetMs += ms - cloud.now();
    try {
      return work();
    } finally {
      cloud.clockOffsetMs = offset;
    }
  }

  return {
    startMs,
    daysAgo,
    dateIn: (days: number): string => toIso(daysAgo(-days)).slice(0, 10),
    at,
    /** Like `at`, but only in `carryOut`. */
    plan: (ms: number, work: () => unknown) => void plans.push({ ms, work }),
    /** Invoices and transfers get their numbers, and stock its running count, in this order. */
    carryOut(order: 'as planned' | 'by time'): void {
      if (order === 'by time') plans.sort((a, b) => a.ms - b.ms);
      for (const { ms, work } of plans.splice(0)) at(ms, work);
    },
  };
}

export type Timeline = ReturnType<typeof createTimeline>;
