/**
 * How long a test waits for anything that must come. What is there is seen at once, so only a fault costs this time,
 * and a machine that is slow or busy stays green. A test gives a time of its own only where the time is what it tries.
 */
export const PATIENCE_MS = 90_000;
