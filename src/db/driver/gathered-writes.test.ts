/*
 * Checks the write gatherer against files held in memory. The first test plays seeded random steps
 * on two wrapped files and on plain models of them, and compares what they read, their sizes and
 * the bytes on disk. The others count calls to the disk, make it fail or let it write short, to
 * see which writes wait and where an error comes out.
 */
import { expect, test } from 'vitest';
import { createWriteGatherer } from './gathered-writes.ts';
import type { SyncFile } from './sync-file.ts';

/** A file as the browser keeps it. With `fails` set, nothing more can be written to it. */
function createFile() {
  const file = {
    bytes: [] as number[],
    fails: false,
    calls: 0,
    read(target, { at }) {
      const found = file.bytes.slice(at, at + target.length);
      target.set(found);
      return found.length;
    },
    write(view, { at }) {
      const source = new Uint8Array(view.buffer, view.byteOffset, view.byteLength);
      file.calls++;
      if (file.fails) throw new Error('The disk is faulty');
      for (const [index, byte] of source.entries()) file.bytes[at + index] = byte;
      // A write beyond the end leaves holes in the array, which become zeros: two bytes at 5 in a
      // file of three fill 3 and 4.
      file.bytes = Array.from(file.bytes, (byte) => byte ?? 0);
      return source.length;
    },
    getSize: () => file.bytes.length,
    truncate(size) {
      file.bytes = Array.from({ length: size }, (_, index) => file.bytes[index] ?? 0);
    },
    flush() {},
    close() {},
  } as SyncFile & { bytes: number[]; fails: boolean; calls: number };
  return file;
}

/** The same numbers in every run of one seed. */
function createDice(seed: number) {
  let state = seed;
  return (sides: number) => {
    // The product can exceed what a number holds exactly, so it is taken in 32 bits, and the shift
    // keeps the state from being negative.
    state = (Math.imul(state, 1_103_515_245) + 12_345) >>> 0;
    return Math.floor((state / 2 ** 32) * sides);
  };
}

test('whatever is done to two files, they read as if each write were made at once, and a kill leaves a moment that was', () => {
  for (let seed = 1; seed <= 100; seed++) {
    const dice = createDice(seed);
    // Both files share one gatherer, so a write to one has to push out what waits for the other.
    const { wrap } = createWriteGatherer();
    const disks = [createFile(), createFile()];
    const models = [createFile(), createFile()];
    let files = disks.map(wrap);
    const moments = [JSON.stringify([[], []])];
    let next = 0;
    for (let step = 0; step < 60; step++) {
      const which = dice(2);
      const [disk, model, file] = [disks[which]!, models[which]!, files[which]!];
      switch (dice(12)) {
        case 0: {
          const [at, found, expected] = [dice(30), new Uint8Array(20), new Uint8Array(20)];
          expect(file.read(found, { at })).toBe(model.read(expected, { at }));
          expect(found).toEqual(expected);
          break;
        }
        case 1: {
          const size = dice(40);
          file.truncate(size);
          model.truncate(size);
          break;
        }
        case 2:
          file.flush();
          expect(disk.bytes).toEqual(model.bytes);
          break;
        case 3:
          file.close();
          expect(disk.bytes).toEqual(model.bytes);
          // The closed wrapper is given up; the new one takes its size from the disk.
          files = files.with(which, wrap(disk));
          break;
        default: {
          // About two in three writes start where the last one ended, whichever file that was in,
          // so that many can be gathered.
          const at = dice(3) === 0 ? dice(40) : next;
          const numbers = Array.from({ length: 1 + dice(8) }, () => 1 + dice(255));
          // The pool writes a checksum as two numbers of four bytes.
          const source = dice(4) === 0 ? Uint32Array.from(numbers) : Uint8Array.from(numbers);
          expect(file.write(source, { at })).toBe(source.byteLength);
          model.write(source, { at });
          next = at + source.byteLength;
        }
      }
      expect(file.getSize()).toBe(model.getSize());
      moments.push(JSON.stringify(models.map(({ bytes }) => bytes)));
      // Both disks stand in one string: a state in which one file ran ahead of the other would
      // match no moment.
      expect(moments).toContain(JSON.stringify(disks.map(({ bytes }) => bytes)));
    }
  }
});

test('writes that follow on each other reach the disk as one, at the flush', () => {
  const disk = createFile();
  // Only writes inside the file wait, so it gets its length first.
  disk.truncate(100);
  const file = createWriteGatherer().wrap(disk);
  for (let at = 0; at < 100; at += 4) file.write(new Uint8Array(4).fill(7), { at });
  expect(disk.calls).toBe(0);
  file.flush();
  expect(disk.calls).toBe(1);
});

test('a write that needs room the disk lacks fails itself; one that is lost later fails all that follows until the file is closed', () => {
  const disk = createFile();
  disk.truncate(10);
  const { wrap, hasLostWrites } = createWriteGatherer();
  const file = wrap(disk);
  const write = (at: number) => file.write(new Uint8Array(4), { at });
  disk.fails = true;
  // 8 + 4 is beyond the 10 bytes, so this write goes straight to the disk and the error is its
  // own.
  expect(() => write(8)).toThrow('faulty');
  expect(hasLostWrites()).toBe(false);

  // This one lies inside and is reported as done, though the disk already fails; the flush is the
  // first to notice.
  write(0);
  expect(() => file.flush()).toThrow('faulty');
  disk.fails = false;
  for (const use of [() => write(0), () => file.flush(), () => file.read(new Uint8Array(1), { at: 0 })]) {
    expect(use).toThrow('faulty');
  }
  expect(hasLostWrites()).toBe(true);
  file.close();
  expect(hasLostWrites()).toBe(false);
  expect(wrap(disk).write(new Uint8Array(4), { at: 0 })).toBe(4);
});

test('of a write that found room for a part, only what is there counts as inside the file', () => {
  const disk = createFile();
  disk.truncate(10);
  const file = createWriteGatherer().wrap({ ...disk, getSize: () => 10, write: (view) => view.byteLength - 1 });
  expect(file.write(new Uint8Array(20), { at: 5 })).toBe(19);
  expect(file.getSize()).toBe(10);
  // 5 + 8 exceeds 10, so this write reaches the disk and answers 7. Had the size grown to 24
  // before, it would have been gathered and answered 8.
  expect(file.write(new Uint8Array(8), { at: 5 })).toBe(7);
});
