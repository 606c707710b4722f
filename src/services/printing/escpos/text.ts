// Text on its way to a printer. Whatever a name holds, it must never be read as a command.

/** One line without control characters. Everything printed that the program did not write goes through here. */
export const printable = (text: string): string =>
  text
    .replace(/[\t\n\r]+/g, ' ')
    .replace(/\p{Cc}/gu, '')
    .normalize();

/** Accents that belong to the letter before them, and marks that nobody sees. */
const WITHOUT_WIDTH = /[\p{M}\p{Cf}]/gu;

export const columnsOf = (text: string): number => [...printable(text).replace(WITHOUT_WIDTH, '')].length;

export function truncate(text: string, columns: number): string {
  const characters = [...printable(text)];
  return characters.length > columns ? `${characters.slice(0, columns - 2).join('')}..` : characters.join('');
}

/** Breaks at spaces and keeps the indent, where a printer would break in the middle of a word. */
export function wrap(text: string, columns: number): string[] {
  const [indent = '', ...words] = printable(text).split(/(?<= )(?=[^ ])/);
  const margin = indent.trim() ? '' : indent;
  const lines: string[] = [];
  let line = indent;
  for (const word of words) {
    if (line.trim() && columnsOf(line + word.trimEnd()) > columns) {
      lines.push(line.trimEnd());
      line = margin;
    }
    line += word;
  }
  return [...lines, line];
}

/** The two texts at the two ends of a line, at least one space apart. */
export const spread = (left: string, right: string, columns: number): string =>
  left + ' '.repeat(Math.max(1, columns - columnsOf(left) - columnsOf(right))) + right;

const LOOKALIKES = {
  C: '₵',
  N: '₦Ŋ',
  E: '€Ɛ',
  e: 'ɛε',
  A: 'Æ',
  a: 'æ',
  s: 'ß',
  O: 'ƆØ',
  o: 'ɔø°',
  n: 'ŋ',
  D: 'ƉĐ',
  d: 'ɖđ',
  F: 'Ƒ',
  f: 'ƒ',
  G: 'Ɣ',
  g: 'ɣ',
  V: 'Ʋ',
  v: 'ʋ',
  L: '£',
  x: '×',
  '-': '·‐‑‒–—―−',
  "'": '‘’‚′',
  '"': '“”„″',
  '*': '•',
};

const STAND_INS = new Map(
  Object.entries(LOOKALIKES).flatMap(([plain, marks]) => [...marks].map((mark) => [mark, plain] as const)),
);

function standIn(character: string): string {
  if (!character.replace(WITHOUT_WIDTH, '')) return '';
  const base = character.normalize('NFKD').charAt(0);
  return STAND_INS.get(character) ?? (base >= ' ' && base <= '~' ? base : '?');
}

/** Whether some have no stand-in, as those of other scripts. */
export const lacksLetters = (text: string): boolean =>
  (text.normalize().match(/[\u{100}-\u{10ffff}]/gu) ?? []).some((letter) => standIn(letter) === '?');

/** For a printer whose upper half of the character table is unknown. What lies beyond it gets its stand-in anyway. */
export const plainLetters = (text: string): string => text.normalize().replace(/[\u{80}-\u{ff}]/gu, standIn);

/** For columns that begin at the left: the longer sign must not reach back into the space before it. */
export const spellCedis = (text: string): string => text.replace(/(?<!GH)₵(?=-?\d)/g, 'GHS');

/** A price of "C5.00" would puzzle. The longer sign takes two spaces before it, where it can, so that columns stay. */
export const spellPrices = (job: string): string =>
  job.replaceAll('GH₵', 'GHS').replace(/((?<= ) {2})?₵(?=-?\d)/g, 'GHS');

/** Codes up to FF go out as they are, since commands and images are made of them; others get a plain stand-in. */
export function toBytes(job: string): number[] {
  const narrow = spellPrices(job).replace(/[\u{100}-\u{10ffff}]/gu, standIn);
  return Array.from(narrow, (character) => character.charCodeAt(0));
}
