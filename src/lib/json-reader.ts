// Reads a JSON object while it arrives. Its lists are parsed a few rows at a time, so that a large one never stands in
// memory as text, never stops the page, and may be longer than the longest text a browser can hold.
import { ShelvedRows, type TakeRows } from './shelved-rows.ts';
import { parseJson } from './values.ts';

const [QUOTE, BACKSLASH, COMMA] = [0x22, 0x5c, 0x2c];
const [OPEN_LIST, CLOSE_LIST, OPEN_OBJECT, CLOSE_OBJECT] = [0x5b, 0x5d, 0x7b, 0x7d];

/** A text of a megabyte needs fresh memory from the system, which costs ten times as much as decoding it. */
const PIECE_BYTES = 48 * 1024;

const NAME_CHARACTERS = 100;

/** Inside a value of the outermost object. */
const MEMBER_DEPTH = 2;

/** The place of the quote that ends the text, or past the end: by one more when the next byte is escaped. */
function endOfText(bytes: Uint8Array, from: number): number {
  let at = from;
  while (at < bytes.length && bytes[at] !== QUOTE) at += bytes[at] === BACKSLASH ? 2 : 1;
  return at;
}

export class JsonReader {
  readonly #decoder = new TextDecoder();
  /** The document, with its number standing for the rows of each list. */
  #outline = '';
  readonly #lists: (unknown[] | ShelvedRows)[] = [];
  readonly #longLists: readonly string[];
  readonly #takers: Record<string, TakeRows>;
  #openList: unknown[] | ShelvedRows | null = null;
  /** Of the open list. */
  #unparsed = '';
  #commas = 0;
  #depth = 0;
  /** Where the next piece goes on with a text that the last left open. */
  #textGoesOnAt: number | null = null;
  #isBroken = false;

  /** The lists of the names `longLists` come back as `ShelvedRows`, without what their taker has taken. */
  constructor(longLists: readonly string[] = [], takers: Record<string, TakeRows> = {}) {
    this.#longLists = longLists;
    this.#takers = takers;
  }

  /** The bytes may be overwritten afterwards. */
  write(bytes: Uint8Array): void {
    for (let at = 0; at < bytes.length; at += PIECE_BYTES) this.#read(bytes.subarray(at, at + PIECE_BYTES));
  }

  /** Undefined for what is no JSON, or not all of it. */
  end(): unknown {
    const value = this.#isBroken ? undefined : parseJson(this.#outline + this.#decoder.decode());
    if (typeof value !== 'object' || value === null) return value;
    for (const [key, member] of Object.entries(value)) {
      if (Array.isArray(member)) Reflect.set(value, key, this.#lists[member[0]]);
    }
    return value;
  }

  #read(bytes: Uint8Array): void {
    let taken = 0;
    let lastRowEnd = -1;
    const takeUpTo = (end: number) => {
      const text = this.#decoder.decode(bytes.subarray(taken, end), { stream: true });
      taken = end;
      return text;
    };
    const keepUpTo = (end: number) => {
      if (!(this.#openList instanceof ShelvedRows)) this.#unparsed += takeUpTo(end);
      else this.#openList.write(bytes.subarray(taken, end));
      taken = end;
    };

    let at = this.#textGoesOnAt === null ? 0 : this.#passText(bytes, this.#textGoesOnAt) + 1;
    for (; at < bytes.length; at++) {
      const byte = bytes[at];
      if (byte === QUOTE) at = this.#passText(bytes, at + 1);
      else if (byte === COMMA) {
        if (this.#depth !== MEMBER_DEPTH || !this.#openList) continue;
        lastRowEnd = at;
        this.#commas++;
      } else if (byte === OPEN_LIST || byte === OPEN_OBJECT) {
        if (++this.#depth === MEMBER_DEPTH && byte === OPEN_LIST) this.#beginList(takeUpTo(at + 1));
      } else if (byte === CLOSE_LIST || byte === CLOSE_OBJECT) {
        if (this.#depth-- !== MEMBER_DEPTH || !this.#openList) continue;
        keepUpTo(at);
        this.#endRows('listEnd', this.#commas + 1);
        this.#openList = null;
        lastRowEnd = -1;
      }
    }

    if (lastRowEnd >= 0) {
      keepUpTo(lastRowEnd);
      this.#endRows('rowsEnd', this.#commas);
      taken++;
    }
    if (this.#openList) keepUpTo(bytes.length);
    else this.#outline += takeUpTo(bytes.length);
  }

  #passText(bytes: Uint8Array, from: number): number {
    const end = endOfText(bytes, from);
    this.#textGoesOnAt = end < bytes.length ? null : end - bytes.length;
    return end;
  }

  #beginList(textBefore: string): void {
    const name = (this.#outline + textBefore).slice(-NAME_CHARACTERS).match(/"(\w+)"\s*:\s*\[$/)?.[1] ?? '';
    this.#outline += textBefore + this.#lists.length;
    this.#openList = this.#longLists.includes(name) ? new ShelvedRows(this.#takers[name]) : [];
    this.#lists.push(this.#openList);
  }

  #endRows(end: 'rowsEnd' | 'listEnd', count: number): void {
    const [list, text] = [this.#openList, this.#unparsed];
    [this.#unparsed, this.#commas] = ['', 0];
    if (list instanceof ShelvedRows) {
      list[end](count);
      return;
    }
    const rows = parseJson(`[${text}]`);
    if (Array.isArray(rows)) for (const row of rows) list?.push(row);
    else this.#isBroken = true;
  }
}
