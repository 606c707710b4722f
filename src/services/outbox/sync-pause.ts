// Work that rewrites the database holds sync off. Pauses nest: each `pauseSync` needs its `resumeSync`.
let depth = 0;

export function pauseSync(): void {
  depth += 1;
}

export function resumeSync(): void {
  depth = Math.max(0, depth - 1);
}

export const isSyncPaused = (): boolean => depth > 0;

export async function withSyncPaused<T>(work: () => Promise<T>): Promise<T> {
  pauseSync();
  try {
    return await work();
  } finally {
    resumeSync();
  }
}

let criticalDepth = 0;

/** Stronger than a pause: a cycle that is already running also drops the page of changes it is waiting for. */
export const isEnginePaused = (): boolean => criticalDepth > 0;

export async function withEnginePaused<T>(work: () => Promise<T>): Promise<T> {
  criticalDepth += 1;
  try {
    return await work();
  } finally {
    criticalDepth -= 1;
  }
}
