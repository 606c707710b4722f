/*
 * Tests RAW printing with a fake spooler, so neither Windows nor a printer is needed. The fake
 * notes in endings how a job was wound up, which shows the order of abort and close. The last
 * tests cover the refusals and the ranking of the list.
 */
import { expect, test, vi } from 'vitest';
import { listRawTargets } from './raw-handlers.ts';
import { printRaw } from './raw-print.ts';
import type { Spooler } from './spooler.ts';

vi.mock('electron', () => ({ app: {} }));

const NOT_WINDOWS = { missing: 'not_windows', error: 'not_windows' } as const;

/**
 * Prints to a spooler where all goes well except for what changes replaces.
 */
function print(data: number[], changes: Partial<Spooler> = {}) {
  const endings: string[] = [];
  const spooler: Spooler = {
    open: () => 1,
    startDocument: () => 7,
    startPage: () => true,
    write: (_printer, bytes) => bytes.length,
    // Answers false even in the good case, so the successful job below also shows that this result
    // does not fail it.
    endPage: () => false,
    endDocument: () => true,
    // push returns the new length, so this notes the call and answers true in one go.
    abort: () => endings.push('abort') > 0,
    close: () => endings.push('close') > 0,
    // Gives 5 only until abort or close has run. A reply with win32Error 5 therefore proves that
    // the code was read before the clean-up.
    lastError: () => (endings.length === 0 ? 5 : 0),
    ...changes,
  };
  // The padded name must match the allowed 'POS-80', so it has to be trimmed on the way.
  return { reply: printRaw({ printerName: ' POS-80 ', data }, ['POS-80'], { spooler }), endings };
}

test('short writes go on where they stopped, in pieces of at most 16 KiB', () => {
  // The pattern repeats every 251 bytes, which divides neither 15,000 nor 16,384, so a piece that
  // is lost or sent twice shows up in the comparison.
  const data = Array.from({ length: 40_000 }, (_, index) => index % 251);
  const [offered, taken] = [[] as number[], [] as number[]];
  const { reply, endings } = print(data, {
    write(_printer, bytes) {
      offered.push(bytes.length);
      taken.push(...bytes.subarray(0, 15_000));
      return Math.min(bytes.length, 15_000);
    },
  });
  expect(reply).toEqual({ ok: true, printerName: 'POS-80', jobId: 7, bytesWritten: 40_000 });
  // Of 40,000 bytes each write takes at most 15,000. That leaves 25,000, still offered as 16,384,
  // and then 10,000, offered whole.
  expect([offered, endings]).toEqual([[16_384, 16_384, 10_000], ['close']]);
  expect(taken).toEqual(data);
});

const jam = () => {
  throw new Error('jam');
};

// A queue that never opened needs no clean-up. A failure between there and the end of the document
// calls for abort and then close, while a failed endDocument is followed by close alone.
test.each<[Partial<Spooler>, object, string[]]>([
  [{ open: () => null }, { code: 'open_failed' }, []],
  [{ startDocument: () => 0 }, { code: 'start_doc_failed' }, ['abort', 'close']],
  [{ startPage: () => false }, { code: 'start_page_failed', jobId: 7 }, ['abort', 'close']],
  [{ write: () => 0 }, { code: 'write_failed', bytesWritten: 0 }, ['abort', 'close']],
  [{ endDocument: () => false }, { code: 'end_doc_failed', bytesWritten: 3 }, ['close']],
  [{ write: jam }, { code: 'exception', error: 'jam', stage: 'write' }, ['abort', 'close']],
])('a failed job is cleaned up after its error code was read: %#', (changes, failure, endings) => {
  expect(print([1, 2, 3], changes)).toMatchObject({ reply: { ok: false, win32Error: 5, ...failure }, endings });
});

// All cases run without a spooler, yet only the last one reports 'not_windows': name and data are
// checked before the platform. The large payload is one byte over 1 MiB.
test.each([
  ['path_targets_not_allowed', '\\\\.\\USB001', [1]],
  ['empty_payload', 'POS-80', 'text'],
  ['payload_too_large', 'POS-80', new Uint8Array(1_048_577)],
  ['unknown_queue', '\\\\stranger\\share', [1]],
  ['not_windows', 'POS-80', [1]],
])('refuses with %s', (code, printerName, data) => {
  expect(printRaw({ printerName, data }, ['POS-80'], NOT_WINDOWS)).toMatchObject({ ok: false, code });
});

test('receipt printers are listed first, and virtual queues not at all', () => {
  const printers = [
    { name: 'Microsoft Print to PDF' },
    { name: 'Fax' },
    { name: 'POS-58 (redirected 2)' },
    { name: ' ' },
    { name: 'Brother Printer' },
    { name: 'HP LaserJet', isDefault: true },
    { name: 'POS-80' },
    { name: 'Counter', options: { 'printer-make-and-model': 'EPSON TM-T20III' } },
  ].map((printer) => ({ displayName: '', description: '', isDefault: false, ...printer }));
  const native = { spooler: {} as Spooler };

  // Counter counts as a receipt printer through its model, not its name. The default HP comes
  // before Brother, although the alphabet would have it the other way round.
  expect(listRawTargets(printers, native).printers.map(({ name, likelyThermal }) => [name, likelyThermal])).toEqual([
    ['Counter', true],
    ['POS-80', true],
    ['HP LaserJet', false],
    ['Brother Printer', false],
  ]);
  expect(listRawTargets(printers.slice(0, 2), native)).toMatchObject({ reason: 'no_queue', queueCount: 2 });
  expect(listRawTargets(printers, NOT_WINDOWS)).toMatchObject({ supported: false, queueCount: 0 });
});
