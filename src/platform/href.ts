// An address as a type: a link to a route that has no file under app/ does not compile.

declare global {
  /** One member for each route. `npm run check` writes them from the file names (scripts/route-types.ts). */
  interface AppRoutes {}
}

/** Any path, until the members have been written for the first time. */
type Pattern = [keyof AppRoutes] extends [never] ? string : keyof AppRoutes;

type ParamPattern = Extract<Pattern, `${string}[${string}`>;

type PlainPath = Exclude<Pattern, ParamPattern>;

type ParamNames<Text> = Text extends `${string}[${infer Name}]${infer Rest}` ? Name | ParamNames<Rest> : never;

export type RouteParams = Record<string, string | number | boolean | null | undefined>;

type WithParams<Each> = Each extends string
  ? { pathname: Each; params: RouteParams & Record<ParamNames<Each>, string | number> }
  : never;

/** An address as a string. It may carry its group and a query: "/(tabs)/orders?stage=new". */
export type Path = PlainPath | `${PlainPath}?${string}` | (string & { readonly builtAtRunTime: true });

/**
 * A route with `[name]` segments is always written `{ pathname: '/product/[id]', params: { id } }`, which encodes the
 * values. The other params become the query. `pathOf` makes a string of it.
 */
export type Href = Path | { pathname: Path; params?: RouteParams } | WithParams<ParamPattern>;

/** For an address that the code did not write: the address bar's, a stored one, the cloud's. It may lead nowhere. */
export const uncheckedPath = (text: string): Path => text as Path;
