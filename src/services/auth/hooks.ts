import { createHooks } from '#lib/hooks.ts';
import { createSignal } from '#lib/signal.ts';
import type { ConvergenceContext } from './session/convergence-warning.ts';

/** What ended a session. Only the first two give up the user's open cart and parked tills. */
export type SessionEndCause =
  'logout' | 'user-switch' | 'left-locked' | 'quit' | 'update' | 'crash' | 'expired' | 'idle' | 'membership-lost';

export interface SessionEnd {
  cause: SessionEndCause;
  /** Whose session it was, and where. */
  userId: string | null;
  storeId: string | null;
  /** True: cart and parked tills wait in storage for this user at this outlet. False: they are wiped. */
  keepWork: boolean;
}

export interface Convergence {
  lastCriticalConvergenceAt: string | null;
  warning: string | null;
}

export const authHooks = createHooks({
  /** Takes cart and parked tills off the screen, keeping or wiping what is stored as `keepWork` says. */
  releaseTill: async (_end: SessionEnd): Promise<void> => {},
  /** Empties the live sale and gives the cart to this outlet. Parked tills stay. */
  bindTillToStore: async (_storeId: string): Promise<void> => {},
  /** Ends once no customer is being served, or after some minutes. */
  untilServed: async (): Promise<void> => {},
  /** Syncs until nothing is left to send or fetch, for a few seconds at most. */
  converge: async (_storeId: string, _context: ConvergenceContext): Promise<Convergence | null> => null,
});

/** For what a module remembers of one session. What depends on the user alone follows the auth store. */
export const sessionEnded = createSignal<SessionEnd>('[SessionCleanup]');

/** Carries the id of the outlet, which may be the one that was open. */
export const outletEntered = createSignal<string>('[SessionCleanup]');

export const SIGN_IN_ROUTE = '/auth/login';
