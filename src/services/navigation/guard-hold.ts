import { create } from 'zustand';

export const useGuardHolds = create(() => ({ count: 0 }));

/** The navigation guard waits until the returned function is called. */
export function holdGuard(): () => void {
  useGuardHolds.setState(({ count }) => ({ count: count + 1 }));
  return () => useGuardHolds.setState(({ count }) => ({ count: count - 1 }));
}

/**
 * For work that changes who is signed in and then routes by itself, as signing in does:
 * the navigation guard waits until it has ended.
 */
export async function whileRouting<T>(work: () => Promise<T>): Promise<T> {
  const release = holdGuard();
  try {
    return await work();
  } finally {
    release();
  }
}
