import { create } from 'zustand';
import { persist } from 'zustand/middleware';
import { nowIso } from '#lib/time.ts';
import { asRecords, isRecord, type JsonRecord } from '#lib/values.ts';
import type { CartCheckout, LiveSale } from './cart-types.ts';
import { parseStoredSale, storedText } from './stored-sale.ts';
import { sharedStorage } from './till-storage.ts';

export const PARKED_TILLS_STORAGE_KEY = 'pos-parked-tills-v1';
export const PARKED_TILL_CAP = 8;
export const PARKED_TILL_SCHEMA_VERSION = 1;

export interface TillOwner {
  userId: string;
  storeId: string;
}

export interface ParkedTillSession extends TillOwner {
  id: string;
  schemaVersion: number;
  pausedAt: string;
  label: string;
  cart: Omit<LiveSale, 'checkout'>;
  checkout: CartCheckout;
}

interface ParkedTills {
  /** Of every user and outlet, in the order parked. */
  sessions: ParkedTillSession[];
  /** Carts that were open when a session ended by itself. Each returns when its owner does. */
  interrupted: ParkedTillSession[];
}

export function parseParkedTillSession(stored: unknown): ParkedTillSession | null {
  if (!isRecord(stored) || !isRecord(stored.cart)) return null;
  const { id, storeId, userId } = stored;
  if (typeof id !== 'string' || typeof storeId !== 'string' || typeof userId !== 'string') return null;
  const { checkout, ...cart } = parseStoredSale({ ...stored.cart, checkout: stored.checkout });
  return {
    id,
    schemaVersion: PARKED_TILL_SCHEMA_VERSION,
    storeId,
    userId,
    pausedAt: storedText(stored.pausedAt) ?? nowIso(),
    label: storedText(stored.label) ?? 'Walk-in',
    cart,
    checkout,
  };
}

export const parseParkedTillSessions = (stored: unknown): ParkedTillSession[] =>
  asRecords(stored).flatMap((entry) => parseParkedTillSession(entry) ?? []);

const storage = sharedStorage(
  (stored: JsonRecord): ParkedTills => ({
    sessions: parseParkedTillSessions(stored.sessions),
    interrupted: parseParkedTillSessions(stored.interrupted),
  }),
);

export const useParkedTillStore = create<ParkedTills>()(
  persist((): ParkedTills => ({ sessions: [], interrupted: [] }), {
    name: PARKED_TILLS_STORAGE_KEY,
    storage,
    merge: (stored) => stored as ParkedTills,
  }),
);

type Tills = ParkedTillSession[];

/** What was parked or taken back here since `base`, done again on `theirs`. */
function withOwnChanges(theirs: Tills, base: Tills, mine: Tills): Tills {
  const isIn = (tills: Tills, { id }: ParkedTillSession) => tills.some((till) => till.id === id);
  // Both windows may have parked the same sale.
  const isParkedThere = ({ cart }: ParkedTillSession) =>
    cart.saleId !== null && theirs.some((till) => till.cart.saleId === cart.saleId);
  return [
    ...theirs.filter((till) => isIn(mine, till) || !isIn(base, till)),
    ...mine.filter((till) => !isIn(base, till) && !isParkedThere(till)),
  ];
}

/** Another window has stored the list. */
export function readParkedTillsAgain(): void {
  void useParkedTillStore.persist.rehydrate();
  const crossed = storage.takeOverwritten();
  if (!crossed) return;
  const { base, mine } = crossed;
  useParkedTillStore.setState(({ sessions, interrupted }) => ({
    sessions: withOwnChanges(sessions, base.sessions, mine.sessions),
    interrupted: withOwnChanges(interrupted, base.interrupted, mine.interrupted),
  }));
}

export const isOwnedBy = (till: TillOwner, owner: TillOwner | null): boolean =>
  till.userId === owner?.userId && till.storeId === owner.storeId;

export const sessionsFor = (owner: TillOwner | null, { sessions } = useParkedTillStore.getState()) =>
  sessions.filter((session) => isOwnedBy(session, owner));

export const parkedSaleOf = ({ cart, checkout }: ParkedTillSession): LiveSale => ({ ...cart, checkout });

export const addSession = (session: ParkedTillSession): void =>
  void useParkedTillStore.setState(({ sessions }) => ({ sessions: [...sessions, session] }));

export const clearParkedTill = (id: string): void =>
  void useParkedTillStore.setState(({ sessions }) => ({ sessions: sessions.filter((session) => session.id !== id) }));

/** At every outlet. What other cashiers left waiting stays. */
export function clearSessionsForUser(userId: string): void {
  const ofOthers = (tills: ParkedTillSession[]) => tills.filter((till) => till.userId !== userId);
  useParkedTillStore.setState((tills) => ({
    sessions: ofOthers(tills.sessions),
    interrupted: ofOthers(tills.interrupted),
  }));
}
