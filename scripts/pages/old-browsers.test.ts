import { readFileSync } from 'node:fs';
import { runInThisContext } from 'node:vm';
import { Window } from 'happy-dom';
import { expect, onTestFinished, test, vi } from 'vitest';
import { STORAGE_BLOCKED_MESSAGE } from '#db/errors.ts';

const standIns = readFileSync('public/stand-ins.js', 'utf8');
const check = readFileSync('public/browser-check.js', 'utf8');

/**
 * Each name must exist in the engine that runs the tests: its descriptor is read before the
 * deletion and defined again afterwards, and defining an undefined descriptor throws.
 */
const LACKING: [owner: object, names: string[]][] = [
  [Map, ['groupBy']],
  [Object, ['groupBy']],
  [Promise, ['withResolvers']],
  [Array, ['fromAsync']],
  [Array.prototype, ['toSorted', 'toReversed', 'toSpliced', 'with']],
  [Set.prototype, ['union', 'difference', 'symmetricDifference', 'isSupersetOf']],
  [ArrayBuffer.prototype, ['transfer']],
  [URL, ['parse', 'canParse']],
  [AbortSignal, ['any']],
];

/** What `code` gives once the browser's own functions are replaced. */
async function withStandIns(code: string): Promise<unknown> {
  // Whole descriptors are kept, not just the functions, so that the properties return as
  // non-enumerable as they were. A plain assignment would make them show up in for-in loops of
  // later tests.
  const own = LACKING.flatMap(([owner, names]) =>
    names.map((name) => [owner, name, Object.getOwnPropertyDescriptor(owner, name)!] as const),
  );
  for (const [owner, name] of own) Reflect.deleteProperty(owner, name);
  try {
    runInThisContext(standIns);
    // Without this await, the finally block would put the engine's functions back while an
    // asynchronous expression is still at work.
    return await runInThisContext(code);
  } finally {
    for (const [owner, name, property] of own) Object.defineProperty(owner, name, property);
  }
}

test.each([
  '[...Map.groupBy([1, 2, 3], (n) => n % 2)]',
  'Object.entries(Object.groupBy([1, 2, 3], (n) => n % 2 === 0))',
  '(() => { const { promise, resolve } = Promise.withResolvers(); resolve(3); return promise; })()',
  'Array.fromAsync((async function* () { yield 1; yield 2; })())',
  '[[3, 10, 2].toSorted(), [3, 1, 2].toSorted((a, b) => b - a), [1, 2].toReversed()]',
  '[[1, 2, 3].toSpliced(1, 1), [1, 2, 3].toSpliced(1), [1, 2, 3].toSpliced(1, 0, 9), [1, 2].with(-1, 5)]',
  '[...new Set([1, 2]).union(new Set([2, 3])), 0, ...new Set([1, 2]).difference(new Set([2, 3]))]',
  '[...new Set([1, 2]).symmetricDifference(new Set([2, 3])), new Set([1, 2]).isSupersetOf(new Set([2, 3]))]',
  "[URL.parse('no address'), URL.parse('/b', 'https://a.test').href, URL.canParse('https://a.test')]",
  '(() => { const a = new Uint8Array([1, 2, 3]).buffer; return [...new Uint8Array(a.transfer(2)), a.byteLength]; })()',
  "(() => { const a = new AbortController(), s = AbortSignal.any([a.signal]); a.abort('x'); return [s.aborted, s.reason]; })()",
  "(() => { const names = []; for (const name in ['a']) names.push(name); return names; })()",
])('a stand-in gives what the newer browser gives: %s', async (code) => {
  // This has to come first, while the engine's own functions are still in place.
  const expected = await runInThisContext(code);
  expect(await withStandIns(code)).toEqual(expected);
});

interface Traits {
  /**
   * The names for which CSS.supports answers true. An empty list takes away the CSS object itself.
   */
  css?: string[];
  storage?: object | null;
  isSecure?: boolean;
  /**
   * What stands inside the root element; an empty string is a page in which no app has drawn
   * anything.
   */
  app?: string;
}

const opens = { getDirectory: async () => ({}) };
/**
 * The method is there but rejects, unlike the storage {} of a row below, which has no such method.
 */
const refuses = { getDirectory: () => Promise.reject(new Error('SecurityError')) };

/** The notice that such a browser shows, or null. */
async function noticeIn({ css = ['width'], storage = opens, isSecure = true, app = '<div></div>' }: Traits) {
  // The fake clock must be in place before the script runs, or its timers would be real ones and
  // the 500 ms below would not reach them.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const page = new Window();
  page.document.body.innerHTML = `<div id="root">${app}</div>`;
  const listeners: (() => void)[] = [];
  const window = {
    isSecureContext: isSecure,
    CSS: css.length > 0 ? { supports: (name: string) => css.includes(name) } : undefined,
    // The event's name is ignored: whatever the script listens for is called once, after it has
    // run.
    addEventListener: (_: string, listener: () => void) => listeners.push(listener),
  };
  // The parameters shadow the globals of the same names, so the script sees this made-up browser
  // and not Node.
  const run = new Function('window', 'document', 'navigator', 'CSS', 'MutationObserver', check);
  run(window, page.document, { storage }, window.CSS, page.MutationObserver);
  for (const listener of listeners) listener();
  // The asynchronous form also lets promises settle between timers, which the rejected
  // getDirectory needs.
  await vi.advanceTimersByTimeAsync(500);
  return page.document.getElementById('browser-notice')?.textContent ?? null;
}

// Null stands for no notice at all. The rows change just the traits that matter and take the rest
// from the defaults of noticeIn, which describe a browser that can run the till.
test.each<[string, Traits, unknown]>([
  ['Chrome 109 or Safari 16.4', {}, null],
  ['Firefox 111', { css: ['-moz-appearance'] }, null],
  ['Firefox 110', { css: ['-moz-appearance'], storage: {} }, expect.stringContaining('too old')],
  ['Chrome 108 or Safari 16.3', { css: ['height'] }, expect.stringContaining('too old')],
  ['one from before CSS.supports', { css: [], storage: null, app: '' }, expect.stringContaining('too old')],
  ['a private window without storage', { storage: refuses }, STORAGE_BLOCKED_MESSAGE],
  ['a plain http address', { isSecure: false, storage: null }, expect.stringContaining('https://')],
  ['a page whose script was lost', { app: '' }, expect.stringContaining('could not be loaded')],
])('the page says why the till cannot run, and only then: %s', async (_, traits, expected) => {
  expect(await noticeIn(traits)).toEqual(expected);
});

test('even the oldest browser can read the script that tells it so', () => {
  // Comments go first, as words like "let" or "class" may stand in them. One token that a browser
  // can't parse makes it drop the whole script, and then no notice would appear.
  expect(check.replace(/\/\/.*/g, '')).not.toMatch(/=>|\?\.|\?\?|`|\b(let|const|class|async)\b/);
});
