/** One read of the cloud, declared in its room's `queries.ts` and run by `useCloudQuery`. */
export interface CloudQuery<Params, Data> {
  /** Unique in the app: "room/thing". With the params it is the cache key, so all that `fetch` depends on is a param. */
  name: string;
  fetch(params: Params, signal: AbortSignal): Promise<Data>;
  /** The device's own copy, read in place of `fetch` while offline. */
  offline?(params: Params): Promise<Data>;
  /** Shown for a failure that is no `ApiError`. */
  failure?: string;
  /** Not read again each time that somebody comes back to the window. */
  isLarge?: true;
}

/** Infers the types of a query from its `fetch`. */
export const cloudQuery = <Params, Data>(query: CloudQuery<Params, Data>) => query;
