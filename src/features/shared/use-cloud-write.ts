import { useAction } from '#ui/index.ts';
import { refreshQueries } from './use-cloud-query.ts';

interface WriteOptions {
  /** The queries whose answers the write changes. */
  refreshes: { name: string }[];
  onError(error: unknown): void;
}

/**
 * A button's write to the cloud (a form's goes through `useForm`). It is sent once: never retried, never queued
 * offline, and a second press is ignored until the refreshed rows are on the screen.
 */
export const useCloudWrite = (write: () => Promise<unknown>, { refreshes, onError }: WriteOptions) =>
  useAction(() => write().then(() => refreshQueries(...refreshes), onError));
