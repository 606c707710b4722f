const LINE_MS = 100;

/** What a slow printer takes for the lines of a job. Host and windows wait that much longer, or it would print twice. */
export const slowestPrintMs = (job: string): number => job.split('\n').length * LINE_MS;
