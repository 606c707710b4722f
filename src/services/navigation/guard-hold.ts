import { create } from 'zustand';

export const useGuardHolds = create(() => ({ count: 0 }));

/**
 * For work that changes who is signed in and then routes by itself, as signing in does:
 * the navigation guard waits until it has ended.
 */
export async function whileRouting<T>(work: () => Promise<T>): Promise<T> {
  useGuardHolds.setState(({ count }) => ({ count: count + 1 }));
  try {
    return await work();
  } finally {
    useGuardHolds.setState(({ count }) => ({ count: count - 1 }));
  }
}
