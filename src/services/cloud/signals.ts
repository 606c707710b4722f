// What the API client has to tell. It works the same whether or not anybody listens.
import { createSignal } from '#lib/signal.ts';

const TAG = '[ApiClient]';

/** For the data-usage meter; lengths are in characters. */
export const httpExchanged = createSignal<{ path: string; sent: number; received: number }>(TAG);

/** For the error reports: a failure that the caller could not expect. */
export const apiRequestFailed = createSignal<{ error: unknown; path: string; method: string }>(TAG);

/** The cloud has said that this outlet takes no sales reps. */
export const salesRepsOutletRefused = createSignal(TAG);
