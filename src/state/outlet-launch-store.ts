import { create } from 'zustand';

const OPENING = 'Opening outlet…';

export interface OutletLaunchState {
  /** A launch is running, or is showing its failure. */
  active: boolean;
  message: string;
  error: string | null;
  storeId: string | null;
  abortController: AbortController | null;
  /** Rises with every sign of life, also one that repeats the message. */
  reports: number;
}

const IDLE = { active: false, message: OPENING, error: null, storeId: null, abortController: null };

export const useOutletLaunchStore = create<OutletLaunchState>(() => ({ ...IDLE, reports: 0 }));

const { getState, setState } = useOutletLaunchStore;
const abort = () => getState().abortController?.abort();

export const isOutletLaunchActive = (): boolean => getState().active;

export const outletLaunchSignal = (): AbortSignal | undefined => getState().abortController?.signal;

export function beginOutletLaunch(storeId: string, message = OPENING): void {
  abort();
  setState({ active: true, error: null, storeId, abortController: new AbortController() });
  setOutletLaunchMessage(message);
}

export function setOutletLaunchMessage(message: string): void {
  const { active, reports } = getState();
  if (active) setState({ message, reports: reports + 1 });
}

/** Aborts nothing: the catch-up that follows a launch goes on under its signal. */
export const succeedOutletLaunch = (): void => setState(IDLE);

export function failOutletLaunch(error: string): void {
  abort();
  setState({ active: true, error, message: 'Could not open outlet', abortController: null });
}

export function dismissOutletLaunch(): void {
  abort();
  setState(IDLE);
}
