// Each call to the browser's file layer is dear, whatever it writes. SQLite writes a page and its header apart, and a
// sale some fifty pages that follow on each other: gathered, they are one call.
import type { SyncFile } from './sync-file.ts';

const MOST_BYTES = 1024 * 1024;

export interface WriteGatherer {
  wrap(file: SyncFile): SyncFile;
  /** Whether a write was lost that had been reported as done. Its file then fails until it is closed. */
  hasLostWrites(): boolean;
}

/**
 * What is gathered is written before the next flush, read or closing of its file, and before any other change of one.
 * So the files always hold all that was done up to some moment, as if the page had been killed then.
 *
 * Only what lies inside a file waits. It needs no room: a full disk still refuses the very write that finds none.
 */
export function createWriteGatherer(): WriteGatherer {
  const bytes = new Uint8Array(MOST_BYTES);
  let gathered: { file: SyncFile; at: number; length: number } | null = null;
  const failures = new Map<SyncFile, unknown>();

  function writeOut(): void {
    if (!gathered) return;
    const { file, at, length } = gathered;
    gathered = null;
    try {
      if (file.write(bytes.subarray(0, length), { at }) < length) throw new Error('Only a part could be written');
    } catch (error) {
      failures.set(file, error);
    }
  }

  function gather(file: SyncFile, source: Uint8Array, at: number): void {
    const last = gathered?.file === file ? gathered : null;
    if (!last || last.at + last.length !== at || last.length + source.length > MOST_BYTES) writeOut();
    gathered ??= { file, at, length: 0 };
    bytes.set(source, gathered.length);
    gathered.length += source.length;
  }

  function wrap(file: SyncFile): SyncFile {
    let size = file.getSize();
    const settle = () => {
      if (gathered?.file === file) writeOut();
      if (failures.has(file)) throw failures.get(file);
    };
    return {
      write(view, { at }) {
        const source = new Uint8Array(view.buffer, view.byteOffset, view.byteLength);
        if (at + source.length <= size && source.length <= MOST_BYTES && !failures.has(file)) {
          gather(file, source, at);
          return source.length;
        }
        writeOut();
        settle();
        let written = 0;
        try {
          written = file.write(source, { at });
          return written;
        } finally {
          // On a full disk a part may be there, and in a private window less than is said.
          size = written === source.length ? Math.max(size, at + written) : file.getSize();
        }
      },
      read(target, options) {
        settle();
        return file.read(target, options);
      },
      getSize: () => size,
      truncate(newSize) {
        writeOut();
        settle();
        file.truncate(newSize);
        size = newSize;
      },
      flush() {
        settle();
        file.flush();
      },
      close() {
        if (gathered?.file === file) writeOut();
        failures.delete(file);
        file.close();
      },
    };
  }

  return { wrap, hasLostWrites: () => failures.size > 0 };
}
