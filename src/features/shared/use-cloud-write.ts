import { useRef, useState } from 'react';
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
export function useCloudWrite<Args extends unknown[]>(
  write: (...args: Args) => Promise<unknown>,
  { refreshes, onError }: WriteOptions,
) {
  const [busy, setBusy] = useState(false);
  const running = useRef(false);

  async function send(args: Args): Promise<void> {
    running.current = true;
    setBusy(true);
    try {
      await write(...args);
      await refreshQueries(...refreshes);
    } catch (error) {
      onError(error);
    } finally {
      running.current = false;
      setBusy(false);
    }
  }

  function run(...args: Args): void {
    if (!running.current) void send(args);
  }

  return { run, busy };
}
