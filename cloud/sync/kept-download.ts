// A till whose line breaks goes on with a download where it was cut off.
import { deflateRawSync, inflateRawSync } from 'node:zlib';
import { MINUTE_MS } from '#lib/time.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Database } from '../core/database.ts';

type Pieces = ReturnType<typeof Database.prototype.asOfNow<string>>;

/** Far longer than a till tries. */
const KEPT_MS = 5 * MINUTE_MS;

const keptOf = new WeakMap<Cloud, Map<string, KeptDownload>>();

export class KeptDownload {
  readonly #pieces: Pieces;
  /** Packed: a month of a busy shop is a hundred megabytes. */
  readonly #sent: Buffer[] = [];

  constructor(pieces: Pieces) {
    this.#pieces = pieces;
  }

  /** The answer's bytes after the first `count`. */
  *after(count: number): Generator<Buffer> {
    let passed = 0;
    for (let index = 0; ; index++) {
      const piece = this.#pieceAt(index);
      if (!piece) return;
      if (passed + piece.length > count) yield piece.subarray(Math.max(0, count - passed));
      passed += piece.length;
    }
  }

  #pieceAt(index: number): Buffer | null {
    const sent = this.#sent[index];
    if (sent) return inflateRawSync(sent);
    const { value, done } = this.#pieces.next();
    if (done) return null;
    const piece = Buffer.from(value);
    this.#sent.push(deflateRawSync(piece, { level: 1 }));
    return piece;
  }

  end(): void {
    this.#pieces.return(undefined);
  }
}

/** `name` is the till's own, and says for whom the answer was made. */
export function keepDownload(cloud: Cloud, name: string, pieces: Pieces): KeptDownload {
  const kept = keptOf.get(cloud) ?? new Map<string, KeptDownload>();
  keptOf.set(cloud, kept);
  const download = new KeptDownload(pieces);
  kept.set(name, download);
  setTimeout(() => {
    kept.delete(name);
    download.end();
  }, KEPT_MS).unref();
  return download;
}

export const findDownload = (cloud: Cloud, name: string): KeptDownload | undefined => keptOf.get(cloud)?.get(name);
