// Stands in for what only a caller or the database knows: it takes whatever is done with it, and leaves a named gap in
// the text that is made of it.

/** `$` makes, and is asked for, what the text's own module doesn't know. */
export type MakeText = ($: object) => unknown;

export type Examples = Record<string, () => unknown>;

export const GAP = /‹([^›]*)›/;

const MOST_VERSIONS = 200;

const names = new WeakMap<object, string>();

const isUnknown = (value: unknown): value is object => typeof value === 'function' && names.has(value);

function makeUnknown(name: string): object {
  const gap = () => `‹${name}›`;
  const unknown: object = new Proxy(() => {}, {
    apply: () => makeUnknown(name),
    get(_, key) {
      if (key === Symbol.toPrimitive || key === 'toString' || key === 'join') return gap;
      // Enough to be taken apart.
      if (key === Symbol.iterator) return () => Array.from({ length: 5 }, () => makeUnknown(name)).values();
      if (typeof key === 'symbol') return undefined;
      const method = (Array.prototype as unknown as Record<string, unknown>)[key];
      return typeof method === 'function' ? method.bind([makeUnknown(name)]) : makeUnknown(`${name}.${key}`);
    },
  });
  names.set(unknown, name);
  return unknown;
}

/** Each text that comes out: for both answers to an open question, and for every entry of a list. */
export function* versionsOf(make: MakeText, examples: Examples): Generator<string> {
  const path: { question: string; answer: number; answers: number }[] = [];
  let depth = 0;

  const choose = (question: string, answers: number): number => {
    const asked = path.slice(0, depth).find((choice) => choice.question === question);
    if (asked) return asked.answer;
    path[depth] ??= { question, answer: 0, answers };
    return path[depth++]?.answer ?? 0;
  };

  const unknown = (name: string): unknown => examples[name]?.() ?? makeUnknown(name);

  const attempt = (name: string, work: () => unknown): unknown => {
    try {
      const value = work();
      // A list that is still empty gets its entries later.
      const isOpen = value === undefined || isUnknown(value) || (Array.isArray(value) && value.length === 0);
      return isOpen ? unknown(name) : value;
    } catch {
      return unknown(name);
    }
  };

  const $ = {
    unknown,
    attempt,
    oneOf(question: string, values: Iterable<unknown>) {
      const all = [...values];
      if (all.length === 0) return makeUnknown('it');
      return all[all.length > 1 ? choose(question, all.length) : 0];
    },
    is(question: string, test: () => unknown, parts: (() => unknown)[]) {
      const answer = attempt('', test);
      const isOpen = [answer, ...parts.map((part) => attempt('', part))].some(isUnknown);
      return isOpen ? choose(question, 2) === 0 : answer;
    },
    at(list: Record<string, unknown>, key: string) {
      if (!isUnknown(key) || isUnknown(list)) return list?.[key];
      const all = Object.values(list);
      return all[choose(`which ${names.get(key)}`, all.length)];
    },
  };

  for (let count = 0; count < MOST_VERSIONS; count++) {
    depth = 0;
    yield String(make($));
    path.length = depth;
    while (path.length > 0 && (path.at(-1)?.answer ?? 0) + 1 === path.at(-1)?.answers) path.pop();
    const last = path.at(-1);
    if (!last) return;
    last.answer++;
  }
}
