/** What an error says, and how it is then read. */
const SAID = String.raw`(?:(?:reportOf|errorMessage)\(\w+\)|\b(?:error|cause|failure)\??\.message|\bmessage)`;
const MATCHED = new RegExp(String.raw`(/(?:\\.|[^/\\\n])+/)(i?)\.test\(${SAID}`, 'g');
const CONTAINED = new RegExp(String.raw`${SAID}\.includes\('([^']+)'`, 'g');
const SAME = new RegExp(String.raw`${SAID} [!=]== ([A-Z]\w*)`, 'g');

const THROWN = /\bnew \w*Error\(\s*(?:'((?:\\.|[^'\\])+)'|"([^"]+)"|`([^`]+)`|([A-Z][A-Z_]+)\b)/g;
const CONSTANT = /const ([A-Z][A-Z_]+) =\s*(?:'((?:\\.|[^'\\])+)'|"([^"]+)")/g;

/** What comes from a cloud may have no code, and whoever has asked for one may go on to the words. */
const ASKS_TOO = /hasErrorCode\(|hasApiStatus\(|instanceof ApiError|statusCode/;

/** Where the program knows an error that it throws itself by its words, which somebody will reword. */
export function findErrorsByWords(sources: Record<string, string>): string[] {
  const own = Object.entries(sources).filter(([file]) => !/\.test\.tsx?$/.test(file));
  const all = own.map(([, source]) => source);
  const constants = new Map(
    all.flatMap((source) => [...source.matchAll(CONSTANT)].map(([, name, a, b]) => [name, a ?? b] as const)),
  );
  const messages = all.flatMap((source) =>
    [...source.matchAll(THROWN)].flatMap(([, a, b, c, name]) => a ?? b ?? c ?? constants.get(name) ?? []),
  );
  const thrown = (fits: (message: string) => boolean) => messages.find(fits);

  return own.flatMap(([file, source]) => {
    const found = [
      ...[...source.matchAll(MATCHED)].map(({ 1: pattern = '', 2: flags, index }) => {
        const expression = new RegExp(pattern.slice(1, -1), flags);
        return { index, message: thrown((message) => expression.test(message)) };
      }),
      ...[...source.matchAll(CONTAINED)].map(({ 1: part = '', index }) => ({
        index,
        message: thrown((message) => message.includes(part)),
      })),
      ...[...source.matchAll(SAME)].map(({ 1: name = '', index }) => ({ index, message: constants.get(name) })),
    ];
    return found.flatMap(({ index, message }) => {
      const before = source.slice(Math.max(0, source.lastIndexOf('\n\n', index)), index);
      if (!message || ASKS_TOO.test(before)) return [];
      return `${file}:${source.slice(0, index).split('\n').length} Knows "${message}" by its words.`;
    });
  });
}
