import { type DependencyList, useCallback, useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import { localDataEvents } from '#db/events.ts';
import { followingDb, isFollowing } from '#db/following.ts';
import type { LocalDb } from '#db/types.ts';
import { isEqual } from '#lib/values.ts';
import { offerStorageFix } from '#services/cloud/quick-fix.ts';

export interface LocalQuery<T> {
  /** The last answer: undefined before the first, kept while another is on its way and after a failure. */
  data: T | undefined;
  /** Nothing has been answered for the current `deps` yet. Reading again after a change does not set it. */
  loading: boolean;
  error: Error | null;
  reload(): void;
  /** For whoever has read the error: where the device's storage is at fault, it also offers the repair. */
  tryAgain(): void;
}

interface Answer<T> {
  question: object | null;
  data: T | undefined;
  error: Error | null;
}

/** Changes that follow each other within this time cause one read. */
const BURST_MS = 16;

/** Calls `read` now and at each request, never twice at once: requests made meanwhile become one more read. */
function startReading(read: () => Promise<void>, burstMs: number) {
  let state: 'idle' | 'waiting' | 'reading' | 'outdated' | 'stopped' = 'idle';
  let timer: ReturnType<typeof setTimeout> | undefined;

  function run(): void {
    state = 'reading';
    void read().then(() => {
      if (state === 'stopped') return;
      const isOutdated = state === 'outdated';
      state = 'idle';
      if (isOutdated) request();
    });
  }

  function request(): void {
    if (state === 'reading') state = 'outdated';
    if (state !== 'idle') return;
    state = 'waiting';
    timer = setTimeout(run, burstMs);
  }

  function stop(): void {
    state = 'stopped';
    clearTimeout(timer);
  }

  run();
  return { request, stop };
}

interface QueryOptions {
  /** For the one thing that is being worked on. A change is then read before the lists queue up for theirs. */
  ahead?: boolean;
  /** Later changes are not read, as where somebody fills in a form that began with the answer. */
  once?: boolean;
  /** These change with every sale, so only a page that shows them follows them. */
  also?: readonly ('sync_queue' | 'audit_logs')[];
}

/** Runs `load`, and again when `deps` change or somebody has written to a table that it has read with its `db`. */
export function useLocalQuery<T>(
  load: (db: LocalDb) => Promise<T>,
  deps: DependencyList,
  { ahead = false, once = false, also = [] }: QueryOptions = {},
): LocalQuery<T> {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the caller names what `load` depends on
  const question = useMemo(() => ({ load }), deps);
  const [answer, setAnswer] = useState<Answer<T>>({ question: null, data: undefined, error: null });
  const reader = useRef<{ request(): void }>(null);
  const isFollowed = useEffectEvent(
    (table: string, read: Set<string>) => !once && (read.has(table) || also.some((name) => name === table)),
  );

  useEffect(() => {
    let isCurrent = true;
    /** What the last answer was made of, and what was written while the next was read. */
    let followed = new Set<string>();
    const written = new Set<string>();
    let db: LocalDb | null = null;
    let read = new Set<string>();
    let writesAsItReads = false;
    /** It wrote to what it had read before. Once more is then enough. */
    let isOvertaken = false;
    let isRepeated = false;
    const concernsUs = (tables: Iterable<string>) => [...tables].some((table) => isFollowed(table, followed));
    const reading = startReading(
      async () => {
        written.clear();
        read = new Set();
        isRepeated = isOvertaken;
        isOvertaken = false;
        try {
          db = followingDb(read);
          const data = await question.load(db);
          followed = read;
          if (!isCurrent) return;
          // Most changes of a table leave most answers as they were, and then nothing is drawn anew.
          setAnswer((last) => {
            if (!isEqual(last.data, data)) return { question, data, error: null };
            return last.question === question && !last.error ? last : { ...last, question, error: null };
          });
        } catch (cause) {
          console.error('[LocalQuery] Read failed:', cause);
          const error = cause instanceof Error ? cause : new Error(String(cause));
          followed = new Set([...followed, ...read]);
          if (isCurrent) setAnswer(({ data }) => ({ question, data, error }));
        }
        db = null;
        if (isOvertaken || concernsUs(written)) reading.request();
      },
      ahead ? 0 : BURST_MS,
    );
    reader.current = reading;
    const unsubscribe = localDataEvents.subscribe(({ tables, by }) => {
      // Two that store something as they read would have each other read forever, and one would itself.
      if (by && by === db) {
        writesAsItReads = true;
        isOvertaken ||= !isRepeated && tables.some((table) => isFollowed(table, read));
        return;
      }
      if (by && writesAsItReads && isFollowing(by)) return;
      for (const table of tables) written.add(table);
      if (concernsUs(tables)) reading.request();
    });
    return () => {
      isCurrent = false;
      reading.stop();
      unsubscribe();
    };
  }, [question, ahead]);

  const reload = useCallback(() => reader.current?.request(), []);
  const loading = answer.question !== question;
  const error = loading ? null : answer.error;
  function tryAgain(): void {
    offerStorageFix(error);
    reload();
  }
  return { data: answer.data, loading, error, reload, tryAgain };
}

/**
 * For what every screen of a workspace needs before it can act: the next one starts with the answer that the last one
 * got for this `key`, and reads again meanwhile. `kept` is a map that outlives the screens.
 */
export function useKeptQuery<Key, T>(
  kept: Map<Key, T>,
  load: (key: Key, db: LocalDb) => Promise<T>,
  key: Key,
): LocalQuery<T> {
  const read = async (db: LocalDb) => {
    const answer = await load(key, db);
    const last = kept.get(key);
    if (last !== undefined && isEqual(last, answer)) return last;
    kept.set(key, answer);
    return answer;
  };
  const query = useLocalQuery(read, [key]);
  return kept.has(key) ? { ...query, data: kept.get(key), loading: false } : query;
}
