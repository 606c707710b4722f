// public/scrub-address.js repeats these rules, since it runs before the app.
const RULES = {
  passcode: /passcode|^pin$|(new|current|old|confirm|staff|login|offline|user|member|store|default|temp|raw)pin$/,
  phone: /^(mobile|(tele|login|user|member|offline)?phone|(phone|mobile)number)$/,
  choices: /^((login|store)?choices|stores|storelist)$/,
};

const MAX_KEY_LENGTH = 80;

type SensitiveKind = keyof typeof RULES;

type SensitiveValues = Record<SensitiveKind, string | null>;

const normalizeAuthQueryKey = (key: string): string => key.toLowerCase().replace(/[-_\s]/g, '');

function kindOf(key: string): SensitiveKind | undefined {
  const name = normalizeAuthQueryKey(key);
  if (name.length > MAX_KEY_LENGTH) return undefined;
  return (Object.keys(RULES) as SensitiveKind[]).find((kind) => RULES[kind].test(name));
}

export const isSensitiveAuthQueryKey = (key: string): boolean => kindOf(key) !== undefined;

/** The first value of each kind that is not empty. */
export function pickSensitiveValues(parameters: Iterable<[string, string]>): SensitiveValues {
  const values: SensitiveValues = { passcode: null, phone: null, choices: null };
  for (const [key, value] of parameters) {
    const kind = kindOf(key);
    if (kind && value) values[kind] ??= value;
  }
  return values;
}

/** A query without its sensitive keys, and what they held. One that has none keeps its exact spelling. */
export function scrubSensitiveSearch(query: string): SensitiveValues & { search: string } {
  const all = [...new URLSearchParams(query)];
  const kept = all.filter(([key]) => !isSensitiveAuthQueryKey(key));
  const rest = kept.length === all.length ? query : new URLSearchParams(kept).toString();
  return { ...pickSensitiveValues(all), search: !rest || rest.startsWith('?') ? rest : `?${rest}` };
}

/** Scrubs the query part of any text that holds an address. */
export const redactSensitiveQueryString = (text: string): string =>
  text.includes('=') ? text.replace(/\?[^#]*/, (query) => scrubSensitiveSearch(query).search) : text;
