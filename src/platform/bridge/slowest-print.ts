const LINE_MS = 100;
/** A cable of 9600 baud behind the network takes that long for one. The waits themselves cover the first ones. */
const BYTE_MS = 1.1;
const COVERED_BYTES = 12_000;

/** What a slow printer takes for a long job, or one full of pictures. Host and windows wait that much longer, or it would print twice. */
export const slowestPrintMs = (job: string): number =>
  Math.max(job.split('\n').length * LINE_MS, (job.length - COVERED_BYTES) * BYTE_MS);
