/*
 * Runs the printing service as a whole against a fake desktop host, an in-memory storage and a
 * fake clock, and compares the bytes that reached each printer with those expected. A test adds
 * printers, breaks them through `switchedOff` or `jammed`, prints, and then reads `paper`. Before
 * each test everything is built anew and the service is imported afresh, so no module state is
 * carried over. Loading the page again within a test keeps the storage, which stands for a reload
 * or a second tab. Timers fire only when a test moves the clock, except in the one that goes back
 * to real timers.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { sleep } from '#lib/async.ts';
import { printerTrouble } from '#platform/bridge/printer-trouble.ts';
import type { DurableCopy } from '#platform/durable-storage.ts';
import { cashReceipt, DRAWER_KICK } from '#tests/sample-receipts.ts';
import { wordAt } from './escpos/commands.ts';
import { paperOf } from './escpos/paper.ts';
import { describePrintResult } from './feedback.ts';
import type { PrinterFields } from './printer-list.ts';
// Compiled here, or the first test would spend its time on that.
import { enhancedPrinterService } from './printer-service.ts';

/**
 * Taken before the first stub replaces navigator with an empty object; the test with two windows
 * needs the real locks.
 */
const { locks } = navigator;
/**
 * Reassigned by each loadPage, so a test that plays two windows must keep the earlier instance in
 * a variable of its own.
 */
let service = enhancedPrinterService;
let stored: Map<string, string>;
/** What each printer has put on paper, by address. */
let paper: Record<string, string>;
/**
 * Addresses that refuse a TCP connection, as if the printer had no power.
 */
let switchedOff: Set<string>;
/**
 * Addresses that can be connected but fail at the write. The two sets lead to different paths: a
 * job out of reach waits, a failed write counts as an attempt.
 */
let jammed: Set<string>;

/**
 * Puts the bytes on paper one at a time. The jam is looked up only at the start, so a job that is
 * already under way still comes out whole.
 */
async function feed(address: string, data: Iterable<number>): Promise<true> {
  if (jammed.has(address)) throw new Error('write EPIPE');
  for (const code of data) {
    paper[address] = (paper[address] ?? '') + String.fromCharCode(code);
    // Giving way after each byte lets two writes at the same time mix their letters, which is how
    // a missing lock would show.
    await Promise.resolve();
  }
  return true;
}

/**
 * The host name serves as the connection id, so tcpWrite can file its bytes under the address. Raw
 * queues are filed under their name and serial ports under their path, which lets all transports
 * share `paper`.
 */
const createHost = () => ({
  isDesktopHost: true,
  tcpConnect: vi.fn(async ({ host }) => (switchedOff.has(host) ? Promise.reject(new Error('timeout')) : host)),
  tcpWrite: vi.fn(({ id, data }) => feed(id, data)),
  tcpClose: vi.fn(),
  onPowerMonitorEvent: vi.fn(),
  printHtml: vi.fn(async (_html: string, _options: object) => true),
  getPrinters: vi.fn(async () => [{ name: 'Office' }]),
  rawPrintList: vi.fn(async () => ({ supported: true, printers: [{ name: 'XP-80' }] })),
  rawPrintWrite: vi.fn(async ({ printerName, data }): Promise<object> => ({ ok: await feed(printerName, data) })),
  serialOpen: vi.fn(),
  serialWrite: vi.fn(({ path, data }) => feed(path, data)),
  serialListPorts: vi.fn(async () => ({
    supported: true,
    ports: [{ path: 'COM1' }, { path: 'COM7', vendorId: '1A86' }],
  })),
});
let host: ReturnType<typeof createHost>;

/** A new page on the same storage. */
async function loadPage(): Promise<void> {
  // Timers of the page left behind would otherwise go on firing on the shared clock and print
  // beside the new page.
  vi.clearAllTimers();
  // Without this the import would return the module already loaded, with its list and connections
  // still in memory.
  vi.resetModules();
  service = (await import('./printer-service.ts')).enhancedPrinterService;
}

/**
 * The address doubles as the name, so a test that passes 'XP-80' also tests what is read from a
 * printer's name. Later fields override the defaults of a wide network printer.
 */
const add = (address: string, fields: Partial<PrinterFields> = {}) =>
  service.addPrinterManual({ name: address, type: 'wifi', address, paperSize: '80mm', enabled: true, ...fields });

/**
 * The work is started by the caller before the clock moves, and both are awaited together.
 * Awaiting the work alone would hang whenever it waits for a fake timer. The clock moves by the
 * full time even if the work ends sooner.
 */
async function within<T>(ms: number, work: Promise<T>): Promise<T> {
  return (await Promise.all([work, vi.advanceTimersByTimeAsync(ms)]))[0];
}

beforeEach(async () => {
  stored = new Map();
  paper = {};
  switchedOff = new Set();
  jammed = new Set();
  host = createHost();
  // Before loadPage, so that timers set while the modules load are fake ones too.
  vi.useFakeTimers();
  vi.stubGlobal('navigator', {});
  vi.stubGlobal('window', globalThis);
  vi.stubGlobal('desktopHostAPI', host);
  // The functions look up `stored` at each call, so a test can swap the whole map and the page
  // sees the other contents.
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  });
  // Last, because the modules may look at the host, the navigator and the storage as soon as they
  // are imported.
  await loadPage();
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

describe('the list of printers', () => {
  test('always has one default, also after a reload', async () => {
    // The first printer becomes the default without asking for it, and the third takes that over
    // because it asks.
    const [first, second, third] = [add('a'), add('b'), add('c', { isDefault: true })];
    const defaults = () => service.getPrinters().flatMap(({ id, isDefault }) => (isDefault ? id : []));
    // These are the objects returned when each was added; they do not follow the later change of
    // default, so the first still says true.
    expect([first.isDefault, second.isDefault]).toEqual([true, false]);
    // The address is known already, so the existing printer comes back and the name "Again" is
    // dropped.
    expect(service.addPrinter({ name: 'Again', type: 'wifi', address: 'b' }).id).toBe(second.id);
    await loadPage();
    expect(defaults()).toEqual([third.id]);
    await service.removePrinter(third.id);
    // With the default gone, the first in the list takes its place.
    expect(defaults()).toEqual([first.id]);
    await service.removePrinter(first.id);
    await service.removePrinter(second.id);
    // An empty list is stored as such, while the key that holds the default id is removed.
    expect([...stored].filter(([key]) => key.startsWith('printing:'))).toEqual([['printing:printers', '[]']]);
  });

  test('moves a receipt printer that was set up as an office printer to raw printing', async () => {
    // Only the first name looks like a thermal printer. It is also the default, so the raw job
    // below goes to it.
    for (const name of ['XP-80', 'Office LaserJet']) add(name, { metadata: { transport: 'desktop-host-system' } });
    await loadPage();
    await service.print('raw');
    expect(paper).toEqual({ 'XP-80': 'raw' });
    expect(service.getPrinters()[1]?.metadata?.transport).toBe('desktop-host-system');
  });

  test('a tab that was open all along prints on the printer that another has set up, and keeps it', async () => {
    add('old');
    // Keeps the older page, whose module still has the list with one printer in memory while both
    // share the storage.
    const firstTab = service;
    await loadPage();
    add('new', { isDefault: true });
    await firstTab.print('1');
    await loadPage();
    // Two printers after the reload show that the first tab did not write its older list back when
    // it printed.
    expect([paper, service.getPrinters().length]).toEqual([{ new: '1' }, 2]);
  });

  test('prints at the new address once it has changed', async () => {
    const { id } = add('old');
    await service.print('1');
    // The new address changes the route, so the open connection is dropped; otherwise the second
    // job would still go to the old one.
    await service.updatePrinter(id, { address: 'new' });
    await service.print('2');
    expect(paper).toEqual({ old: '1', new: '2' });
  });

  test('the set-up gives a printer its new address, and leaves it its name, paper and place', async () => {
    const counter = add('10.0.0.7', { name: 'Counter', port: 9100, paperSize: '58mm', profileId: 'escpos_standard' });
    add('10.0.0.8', { name: 'Kitchen', port: 9100 });
    const { connectNetworkPrinter } = await import('./pairing/connect-step.ts');
    const typed = { name: '', address: '10.0.0.58', port: 9100, paperSize: '80mm' } as const;
    switchedOff.add(typed.address);
    // The address is tried before anything is saved, so a wrong entry leaves the working printer
    // as it was.
    await expect(connectNetworkPrinter(typed, counter)).rejects.toThrow('No printer answers at 10.0.0.58:9100');
    expect(service.getDefaultPrinter()).toEqual(counter);
    switchedOff.clear();
    // Neither the empty name nor the typed 80mm replaces what the known printer has; only the
    // address differs.
    expect(await connectNetworkPrinter(typed, counter)).toEqual({ ...counter, address: typed.address });
    // Added once more without a name, it keeps the one it has.
    expect(await connectNetworkPrinter(typed)).toMatchObject({ id: counter.id, name: 'Counter', isDefault: true });
    // The 58 at the end of this address must not be read as narrow paper, which is why the
    // proposed name leaves the address out.
    const fresh = await connectNetworkPrinter({ ...typed, address: '10.0.0.158' });
    expect([fresh.name, paperOf(fresh)]).toEqual(['Receipt printer', '80mm']);
  });

  test('a lost printer that is added anew at another address can be known as the same', async () => {
    const counter = add('10.0.0.7', { name: 'Counter', port: 9100 });
    const { connectNetworkPrinter, lostPrinterLike, mergeIntoKnown } = await import('./pairing/connect-step.ts');
    const typed = { name: '', address: '10.0.0.9', port: 9100, paperSize: '80mm' } as const;
    const added = await connectNetworkPrinter(typed);
    await service.print('1');
    // The older printer has just printed, so it is not lost and there is nothing to merge.
    expect(lostPrinterLike(added)).toBe(null);

    switchedOff.add(counter.address);
    // Sent to the older printer by id. Only after this failure does it count as lost and get
    // offered as the same one.
    await service.print('2', { printerId: counter.id });
    expect(lostPrinterLike(added)).toMatchObject({ id: counter.id });
    await mergeIntoKnown(counter, added);
    await service.print('3', { openCashDrawer: true });
    // A single printer is left, with the id and name of the older one. The drawer job then goes to
    // the address of the added one.
    expect(service.getPrinters()).toEqual([{ ...service.getDefaultPrinter(), id: counter.id, name: 'Counter' }]);
    expect(paper['10.0.0.9']).toContain(`${DRAWER_KICK}3`);
  });

  test('a printer that was named by its address prints on all of its paper again', async () => {
    // Builds a name with the address in it, as printers set up earlier have it in storage; the
    // reload then corrects them.
    const named = (address: string, fields = {}) => add(address, { name: `Receipt printer ${address}`, ...fields });
    named('10.0.0.58');
    // Saved as narrow although its profile is wide: the case in which the size itself is put
    // right. The next one has a narrow profile and must stay 58mm.
    named('10.0.0.158', { paperSize: '58mm', profileId: 'xprinter_80mm' });
    named('10.0.0.5', { paperSize: '58mm', profileId: 'xprinter_58mm' });
    // A name without an address is not touched, and its 58 still outweighs the 80mm that add
    // passes. The 58 within 7584, and the one in the address of the queue below, must not count.
    add('10.0.0.6', { name: 'Receipt printer 58' });
    add('usb:1a86:7584', { name: 'USB printer (1a86:7584)', type: 'serial' });
    add('queue', { name: 'XP-80C (10.0.0.58)', type: 'usb' });
    await loadPage();
    expect(service.getPrinters().map((printer) => [printer.name, paperOf(printer)])).toEqual([
      ['Receipt printer', '80mm'],
      ['Receipt printer', '80mm'],
      ['Receipt printer', '58mm'],
      ['Receipt printer 58', '58mm'],
      ['USB printer (1a86:7584)', '80mm'],
      ['XP-80C (10.0.0.58)', '80mm'],
    ]);
  });
});

describe('printing', () => {
  test('opens the drawer and beeps with the first copy only', async () => {
    add('till', { profileId: 'xprinter_80mm' });
    // The copies do not all go out at once, so the clock has to move for the later ones.
    await within(1000, service.print('job|', { copies: 3, openCashDrawer: true, beep: true }));
    // ESC B is the beep: it follows the first copy, while the drawer kick precedes it. Neither is
    // repeated for copies two and three.
    expect(paper.till).toBe(`${DRAWER_KICK}job|\x1bB\x02\x02job|job|`);
  });

  test('narrows the receipt for a pocket printer', async () => {
    add('till', { name: 'MTP-II' });
    await service.printReceipt(cashReceipt());
    // The printer was added with 80mm, yet the rule is 32 characters long: the model name decides
    // here.
    expect(paper.till?.match(/=+/)?.[0]).toHaveLength(32);
  });

  test('never mixes waiting jobs with the new ones, and leaves no line open', async () => {
    add('till');
    switchedOff.add('till');
    await service.print('aaaa');
    await service.print('bbbb');
    switchedOff.clear();
    // Counts the connections open now and the most at any one time, to catch both a leak and two
    // dials at once.
    const lines = { open: 0, most: 0 };
    host.tcpConnect.mockImplementation(async (target) => {
      lines.open += 1;
      lines.most = Math.max(lines.most, lines.open);
      return target.host;
    });
    host.tcpClose.mockImplementation(() => (lines.open -= 1));
    await within(1, Promise.all([service.print('cccc'), service.print('dddd')]));
    // Each job is one letter four times, so cutting the paper into fours gives a mixed group as
    // soon as two jobs overlap.
    expect(paper.till?.match(/..../g)?.sort()).toEqual(['aaaa', 'bbbb', 'cccc', 'dddd']);
    // Without the letters of the new jobs the waiting ones must read in order, and the other way
    // round. Which of the two pairs comes first is left open.
    expect([paper.till?.replace(/[cd]/g, ''), paper.till?.replace(/[ab]/g, '')]).toEqual(['aaaabbbb', 'ccccdddd']);
    expect(lines).toEqual({ open: 0, most: 1 });
  });

  test('hands the copies that are left to another connected printer', async () => {
    add('till');
    const spare = add('spare');
    // The spare has to be connected beforehand, as the job is handed to a printer that is
    // connected already.
    await service.connect(spare.id);
    // The jam falls between the first and the second copy, so one copy is out and two are left.
    void sleep(100).then(() => jammed.add('till'));
    // The content is a function here, so it can be written again for another printer. The next
    // test shows that a plain string waits in the queue instead.
    const result = await within(
      2000,
      service.print(() => 'job|', { copies: 3, openCashDrawer: true }),
    );
    expect(result.printerId).toBe(spare.id);
    // One copy and two make the three that were asked for, and the kick is not repeated on the
    // spare.
    expect(paper).toEqual({ till: `${DRAWER_KICK}job|`, spare: 'job|job|' });
  });

  test('a receipt that comes out of another printer is written for its paper, and nothing else goes there', async () => {
    add('till');
    const spare = add('spare', { paperSize: '58mm' });
    for (const { id } of service.getPrinters()) await service.connect(id);
    jammed.add('till');
    // A kick sent to another printer could open the wrong drawer, so the error reaches the caller
    // although the spare is connected.
    await expect(service.openCashDrawer()).rejects.toThrow('write EPIPE');
    await service.connect();
    // Plain text cannot be fitted to the spare's narrower paper, so it waits for its own printer.
    expect(await service.print('label')).toMatchObject({ queued: true });
    expect(paper).toEqual({});
    await service.connect();
    const result = await service.printReceipt(cashReceipt(), { openCashDrawer: true });
    // The caller learns both which printer stood in and that the drawer has not opened, so that
    // the cashier can be told.
    expect(result).toMatchObject({ printerId: spare.id, standIn: 'spare', drawerStayedShut: true });
    // 32 characters fit 58mm paper, so the receipt was laid out for the spare and not for the
    // till.
    expect(paper.spare?.match(/=+/)?.[0]).toHaveLength(32);
    expect(paper.spare).not.toContain(DRAWER_KICK);
    expect(describePrintResult(result).message).toContain('“spare”');
  });

  test('a window without the port prints, and opens the drawer, through the one that holds it', async () => {
    vi.stubGlobal('navigator', { locks });
    const { id } = add('till');
    // Kept because loadPage replaces `service`; this page goes on holding the connection.
    const holder = service;
    await holder.connect(id);
    await loadPage();
    const tcpConnect = () => Promise.reject(new Error('timeout'));
    // The second window can no longer dial for itself, so a slip on paper can only have come
    // through the holder.
    vi.stubGlobal('desktopHostAPI', { ...host, tcpConnect });
    // The locks are real and do not follow the fake clock.
    vi.useRealTimers();
    expect(await service.print('slip', { openCashDrawer: true })).toMatchObject({ success: true, printerId: id });
    expect(paper.till).toBe(`${DRAWER_KICK}slip`);
    jammed.add('till');
    // The error of the holder's write comes back to the window that asked.
    await expect(service.openCashDrawer()).rejects.toThrow('write EPIPE');
    // Once the holder lets go, no window can reach the printer and the job waits.
    await holder.disconnect(id);
    expect(await service.print('late')).toMatchObject({ queued: true });
  });

  test('while the receipt printer is out, each customer gets one slip from another, told once; then it takes over again', async () => {
    const till = add('till');
    add('spare');
    jammed.add('till');
    // The transaction id tells the slips apart: the same id stands for one sale printed again,
    // another id for a new customer.
    const sell = (id: string) => {
      const receipt = cashReceipt();
      return within(9000, service.printReceipt({ ...receipt, transaction: { ...receipt.transaction, id } }));
    };
    // Counts the pieces between ESC @ commands, which is one more than the jobs when any were
    // printed. That is enough for the comparisons below.
    const slips = (address: string) => paper[address]?.split('\x1b@').length ?? 0;
    // With the spare off as well, the first slip has nowhere to go and has to wait.
    switchedOff.add('spare');
    expect(await sell('first')).toMatchObject({ queued: true });
    switchedOff.clear();
    // Printed again for the customer who still waits.
    expect(await sell('first')).toMatchObject({ standIn: 'spare' });
    // The waiting slip is gone once the spare has printed it, or the till would bring it a second
    // time when it is back.
    expect(service.getAllJobs()).toEqual([]);
    const second = await sell('second');
    // The second sale comes out elsewhere without a note or a place in the queue, and the till
    // still has nothing on paper.
    expect([second.standIn, second.queued, paper.till]).toEqual([undefined, undefined, undefined]);
    const before = slips('spare');
    jammed.clear();
    // There is nothing to wait for but the minute itself, after which the till is tried again.
    await within(60_000, Promise.resolve());
    expect(await sell('third')).toMatchObject({ printerId: till.id });
    // The third slip went to the till alone, so the spare's count has not moved.
    expect([slips('spare'), slips('till') > 0]).toEqual([before, true]);
  });

  test('after a job that broke off in a picture, the next one is not taken for the rest of it', async () => {
    add('till');
    // The stamp brings a QR code, which is sent as a picture; a long picture is what a broken job
    // can stop in.
    const stamped = { ...cashReceipt(), fiscal: { id: 'abc', mode: 'simulator' } };
    // Half of the data arrives and then the connection fails, for this one write only.
    host.tcpWrite.mockImplementationOnce(async ({ id, data }) => {
      await feed(id, data.slice(0, data.length / 2));
      throw new Error('read ECONNRESET');
    });
    expect(await within(5000, service.printReceipt(stamped))).toMatchObject({ queued: true });
    const brokenOff = paper.till ?? '';
    await within(5000, service.processQueue());
    const [, picture = ''] = brokenOff.split('\x1dv0');
    // After GS v 0 come a mode byte, the width in bytes and the height in rows, five bytes in all.
    // With 48 bytes a row and 100 rows, 4800 are due; if 2005 characters follow the marker, 2000
    // arrived and 2800 are missing.
    const missing = wordAt(picture, 1) * wordAt(picture, 3) - (picture.length - 5);
    // Makes sure that the cut fell inside the picture; otherwise the checks below would prove
    // nothing.
    expect(missing).toBeGreaterThan(0);
    const next = paper.till?.slice(brokenOff.length) ?? '';
    const start = next.indexOf('\x1b@');
    // The printer takes the next bytes for the rest of the picture, so at least that many must
    // come before ESC @, which would otherwise be swallowed.
    expect(start).toBeGreaterThanOrEqual(missing);
    // The filler is zeros throughout, which are white dots in a picture.
    expect(next.slice(0, start)).toBe('\0'.repeat(start));
  });

  test('a busy printer has got nothing of a job, and nothing is made up for before the next one', async () => {
    add('till');
    // Unlike the reset above, this trouble means that the printer took no byte at all.
    host.tcpWrite.mockRejectedValueOnce(printerTrouble('busy'));
    const stamped = { ...cashReceipt(), fiscal: { id: 'abc', mode: 'simulator' } };
    expect(await within(5000, service.printReceipt(stamped))).toMatchObject({ queued: true });
    await within(5000, service.processQueue());
    // The job starts with ESC @ at once, without zeros before it.
    expect(paper.till?.indexOf('\x1b@')).toBe(0);
  });

  test('a waiting job does not go to the next printer when that has other paper', async () => {
    const { id } = add('till');
    switchedOff.add('till');
    await service.print('wide');
    add('narrow', { paperSize: '58mm' });
    // The narrow printer becomes the default, but the job was written for 80mm and must not follow
    // there.
    await service.removePrinter(id);
    await service.processQueue();
    expect(paper).toEqual({});
    // Has the paper that the job was written for, so the waiting job may go to it.
    add('new', { isDefault: true });
    await service.processQueue();
    expect(paper).toEqual({ new: 'wide' });
  });

  test('dials again when the printer has hung up on a quiet line', async () => {
    add('till');
    // Only the first write fails. The job must come out at once on a new connection, with its kick
    // exactly once and without a detour through the queue.
    host.tcpWrite.mockRejectedValueOnce(new Error('TCP socket not connected'));
    await service.print('job', { openCashDrawer: true });
    expect(paper.till).toBe(`${DRAWER_KICK}job`);
  });

  // Null stands for an empty list of printers; the other rows override what the printer is added
  // with, and `off` and `jammed` choose how it fails.
  test.each<[string, Partial<PrinterFields> | null]>([
    ['No printer configured', null],
    ['Cannot connect to printer', { address: 'off' }],
    ['write EPIPE', { address: 'jammed' }],
    ['This printer profile does not support a cash drawer', { profileId: 'escpos_legacy' }],
    ['Native device printing not available', { type: 'device', metadata: { driverKey: 'any' } }],
  ])('refuses to open the drawer with "%s", and keeps no kick for later', async (message, printer) => {
    switchedOff.add('off');
    jammed.add('jammed');
    if (printer) add('till', printer);
    await expect(service.openCashDrawer()).rejects.toThrow(message);
    // A kick kept in the queue would open the drawer later, when nobody expects it.
    expect(service.getAllJobs()).toEqual([]);
  });

  test("takes the host's dialog when there is no printer", async () => {
    // The result names no printer, because the host's dialog lets the user choose one.
    expect(await service.printReceipt(cashReceipt())).toEqual({ success: true, viaDialog: true });
    expect(host.printHtml).toHaveBeenCalledWith(expect.stringContaining('GH₵1,320.00'), { jobName: 'Sales Receipt' });
    // False from the host means that the dialog did not end in a print, and the service turns that
    // into an error.
    host.printHtml.mockResolvedValue(false);
    await expect(service.generatePDF(cashReceipt())).rejects.toThrow('Desktop print dialog was cancelled or failed');
  });
});

describe('the queue', () => {
  test('outlasts a reload, prints by itself when the printer is back, and leaves the drawer shut', async () => {
    add('till');
    switchedOff.add('till');
    expect(await service.print('first|', { openCashDrawer: true })).toMatchObject({ success: true, queued: true });
    // High priority ranks before normal, so this job overtakes the first one, which has waited
    // longer.
    await service.print('urgent|', { priority: 'high' });
    await loadPage();
    await within(600_000, (await import('./triggers.ts')).resumePrinting());
    // Ten minutes out of reach leave both jobs pending, because a printer that cannot be reached
    // uses up no attempts.
    expect(service.getQueueStats().pending).toBe(2);

    switchedOff.clear();
    await vi.advanceTimersByTimeAsync(30_000);
    // The first job asked for the drawer, but the kick is left out when it prints late: the
    // customer has gone by then.
    expect(paper.till).toBe('urgent|first|');
    expect(service.getAllJobs()).toEqual([]);
  });

  test('tries a failing job at intervals, then holds it until it is retried', async () => {
    add('till');
    jammed.add('till');
    const { jobId = '' } = await service.print('job');
    await vi.advanceTimersByTimeAsync(30_000);
    // The direct print that failed first is not counted, since the job enters the queue with zero
    // attempts.
    expect(service.getAllJobs()).toMatchObject([{ status: 'pending', attempts: 1 }]);
    await vi.advanceTimersByTimeAsync(600_000);
    // After ten failed attempts the queue stops trying by itself and keeps the job with its last
    // error.
    expect(service.getAllJobs()).toMatchObject([{ status: 'failed', error: 'write EPIPE' }]);
    jammed.clear();
    // A failed job is skipped by the automatic passes, so only this call brings it to paper.
    await service.retryJob(jobId);
    expect(paper.till).toBe('job');
  });

  test('waits for paper as long as it takes, and brings a slip once, however often it was asked for', async () => {
    add('till');
    // Stays in force until the mock is replaced below, so each try in between meets the same
    // answer.
    host.tcpWrite.mockRejectedValue(new Error('No paper'));
    for (let tries = 0; tries < 2; tries++)
      expect(await service.printReceipt(cashReceipt())).toMatchObject({ queued: true, problem: 'says “No paper”' });
    expect(service.whyQueueWaits()).toContain('says “No paper”');
    await vi.advanceTimersByTimeAsync(3_600_000);
    // An hour is far more than ten attempts would last, so running out of paper does not lead to a
    // failed job.
    expect(service.getAllJobs()).toMatchObject([{ status: 'pending', error: 'No paper' }]);
    host.tcpWrite.mockImplementation(({ id, data }) => feed(id, data));
    await vi.advanceTimersByTimeAsync(60_000);
    // Splitting gives two pieces when the title occurs once, so the second request added no second
    // slip.
    expect(paper.till?.split('SALES RECEIPT')).toHaveLength(2);
    // Nothing had reached paper when the slip was asked for again, so it is still the first one
    // and no copy.
    expect(paper.till).not.toContain('COPY');
    expect(service.whyQueueWaits()).toBeUndefined();
  });

  test('puts no print dialog before the cashier while an office printer is gone', async () => {
    add('Office', { metadata: { transport: 'desktop-host-system' } });
    host.getPrinters.mockResolvedValue([]);
    // The one dialog that the cashier's own print may open is cancelled here.
    host.printHtml.mockResolvedValueOnce(false);
    expect(await service.print('job')).toMatchObject({ queued: true });
    await vi.advanceTimersByTimeAsync(600_000);
    // Still one call after ten minutes of retries: a dialog that opens by itself would get in the
    // way of a sale.
    expect(host.printHtml).toHaveBeenCalledTimes(1);

    host.getPrinters.mockResolvedValue([{ name: 'Office' }]);
    await vi.advanceTimersByTimeAsync(30_000);
    expect(service.getAllJobs()).toEqual([]);
  });

  test('does not call a job saved that storage refused', async () => {
    // The page's storage refuses the write, so the queue depends on the durable copy, which fails
    // just below as well.
    vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
      throw new Error('Quota exceeded');
    });
    const save = vi.fn().mockRejectedValue(new Error('Quota exceeded'));
    (await import('#platform/durable-storage.ts')).keepDurableCopiesIn({ load: async () => [], save });
    await expect(service.print('job')).rejects.toThrow('Quota exceeded');
    // The job is taken out again before the error is passed on; otherwise it could print later
    // although the caller was told that it failed.
    expect(service.getAllJobs()).toEqual([]);
  });

  test("neither repeats nor loses a job when a power cut sets the page's storage back", async () => {
    // Stands for the copy on disk. It outlives loadPage and is not set back with the page's
    // storage.
    const disk = new Map<string, DurableCopy>();
    // Has to be called again after each loadPage, since the freshly loaded storage module knows
    // nothing of the disk.
    const attachDisk = async () =>
      (await import('#platform/durable-storage.ts')).keepDurableCopiesIn({
        load: async () => [...disk.values()],
        save: async (copies) => void copies.map((copy) => disk.set(copy.key, copy)),
      });
    await attachDisk();
    add('till');
    jammed.add('till');
    await service.print('printed|');
    // The page's storage at a moment when the first job still waits. Going back to it would print
    // that job twice and lose the second one.
    const lastFlush = new Map(stored);
    jammed.clear();
    await service.processQueue();
    jammed.add('till');
    // The jam keeps this job in the queue, so it exists only in what is stored after the snapshot.
    await within(1, service.print('waiting|'));

    stored = lastFlush;
    await loadPage();
    await attachDisk();
    jammed.clear();
    await within(1000, (await import('./triggers.ts')).resumePrinting());
    // Each job appears once, so the newer copies on disk won over the older storage.
    expect(paper.till).toBe('printed|waiting|');
  });
});

describe('transports', () => {
  // A browser port that the user has already allowed. As in Web Serial, `writable` is null until
  // the port is opened and again after it is closed; its bytes are filed under usb and the vendor
  // id.
  const allowSerialPort = (usbVendorId: number) => {
    const port = {
      writable: null as WritableStream<Uint8Array> | null,
      getInfo: () => ({ usbVendorId }),
      open: async () => {
        port.writable = new WritableStream({ write: async (bytes) => void (await feed(`usb${usbVendorId}`, bytes)) });
      },
      close: async () => {
        port.writable = null;
      },
    };
    return port;
  };

  test('gives an office printer a page, and any other a bitmap of the QR code', async () => {
    const office = add('Office', { metadata: { transport: 'desktop-host-system' }, scaleFactor: 1.2 });
    const fiscal = { evatEnabled: true, fiscalMode: 'simulator', openCashDrawer: true };
    await service.printReceipt(cashReceipt(), { ...fiscal, printerId: office.id });
    await service.printReceipt(cashReceipt(), { ...fiscal, printerId: add('till').id });
    // Only the first call matters: the office receipt. The second goes to the till as bytes.
    const [html, options] = host.printHtml.mock.calls[0] ?? [];
    // The s flag lets the dot run over line breaks, so the QR image may stand anywhere after the
    // heading.
    expect(html).toMatch(/"roll"><p class="center">Tavo POS · Web<.*<img alt="QR"/s);
    expect(options).toMatchObject({ deviceName: 'Office', silent: true, paperSize: '80mm' });
    // GS v 0 sends a picture, while GS ( k would ask the printer to draw the code itself, which
    // must not be relied on.
    expect([paper.till?.includes('\x1dv0'), paper.till?.includes('\x1d(k')]).toEqual([true, false]);
  });

  test('notices a queue that has gone, and reconnects once', async () => {
    const { id } = add('XP-80', { metadata: { transport: 'desktop-host-raw' } });
    await service.connect(id);
    const seen: string[] = [];
    service.onStatusChange(id, ({ status }) => seen.push(status));
    // The queue is missing from a single answer; the next one lists it again.
    host.rawPrintList.mockResolvedValueOnce({ supported: true, printers: [{ name: 'Other' }] });
    await vi.advanceTimersByTimeAsync(90_000);
    // Exactly three steps: a loss that is noticed twice, or a second reconnect, would add more.
    expect(seen).toEqual(['disconnected', 'connecting', 'connected']);

    host.rawPrintWrite.mockResolvedValueOnce({ ok: false, code: 'unknown_queue', error: 'No such queue' });
    await expect(service.printTestPage()).rejects.toThrow('No such queue');
    // The host's code becomes part of the logged code, so the diagnostics tell why a raw print
    // failed.
    expect((await import('./diagnostics.ts')).getPrinterDiagEvents().at(-1)?.code).toBe('raw.print.unknown_queue');
  });

  // 6790 is 1A86 in hexadecimal, the vendor id of COM7, so the first row finds that port without
  // an address. In the second the browser's port of the same maker takes over, and in the third
  // the job stays off paper.
  test.each([
    ['the port of its maker', '', null, { COM7: 'job' }],
    ['the browser when the host has no library', 'COM3', 'serial port library not installed', { usb6790: 'job' }],
    ['no other port when its own is busy', 'COM3', 'Access denied', {}],
  ])('takes for a USB printer %s', async (_, address, hostError, printed) => {
    // The port of another maker comes first, so simply taking the first one would fail the test.
    const ports = [allowSerialPort(1), allowSerialPort(6790)];
    vi.stubGlobal('navigator', { serial: { getPorts: async () => ports } });
    if (hostError) host.serialOpen.mockRejectedValue(new Error(hostError));
    add(address, { type: 'usb', metadata: { usbVendorId: 6790 } });
    await within(100, service.print('job'));
    expect(paper).toEqual(printed);
  });

  test('prints the first receipt after a sleep at once, with its drawer, though the host closed the port', async () => {
    await service.connect(add('COM3', { type: 'usb' }).id);
    host.serialWrite.mockRejectedValue(new Error('Serial port not open: COM3'));
    // Writes work again only after serialOpen has been called, so the job can get through only if
    // the port is really opened anew.
    host.serialOpen.mockImplementation(() => host.serialWrite.mockReset());
    await service.print('job', { openCashDrawer: true });
    expect(paper).toEqual({ COM3: `${DRAWER_KICK}job` });
  });

  test('dials anew when the computer wakes', async () => {
    const { id } = add('till');
    await service.connect(id);
    // Plays the computer going to sleep by calling the handler that the service last registered
    // with the host.
    await host.onPowerMonitorEvent.mock.lastCall?.[0]('suspend');
    expect(service.isConnected(id)).toBe(false);
    const { forceReconnectPrinter } = await import('./triggers.ts');
    expect(await forceReconnectPrinter()).toBe(true);
    // One dial before the sleep and one after it; the connection from before is not used again.
    expect(host.tcpConnect).toHaveBeenCalledTimes(2);
    host.tcpConnect.mockRejectedValue(new Error('ECONNREFUSED'));
    // A failed reconnect ends in false within ten seconds rather than in an error.
    expect(await within(10_000, forceReconnectPrinter())).toBe(false);
  });

  test("keeps the receipt of an unplugged printer from another maker's port", async () => {
    vi.stubGlobal('navigator', { serial: { getPorts: async () => [allowSerialPort(1)] } });
    // The only allowed port belongs to another maker, which might be a scale or a scanner, so the
    // job has to wait.
    add('', { type: 'usb', metadata: { usbVendorId: 1046 } });
    expect(await within(100, service.print('job'))).toMatchObject({ queued: true });
    expect(paper).toEqual({});
  });

  test('prints to a receipt queue as a page where the system takes no raw bytes', async () => {
    // The cast is needed because the mock's type comes from its first answer, which has no reason.
    host.rawPrintList.mockResolvedValue({ supported: false, printers: [], reason: 'not_windows' } as never);
    host.getPrinters.mockResolvedValue([{ name: 'XP-80' }]);
    add('XP-80', { name: 'Counter', metadata: { transport: 'desktop-host-raw' } });
    await service.print('job');
    // The page goes to the queue by its address, since the printer's own name "Counter" is unknown
    // to the system.
    expect(host.printHtml.mock.lastCall?.[1]).toMatchObject({ deviceName: 'XP-80', silent: true });
  });

  test('connects at the start with two attempts a minute apart, and no more', async () => {
    add('till');
    switchedOff.add('till');
    await within(59_000, (await import('./triggers.ts')).resumePrinting());
    // The first attempt is made at once, and the second is not due before a full minute.
    expect(host.tcpConnect).toHaveBeenCalledTimes(1);
    await vi.advanceTimersByTimeAsync(600_000);
    // Nothing is waiting to be printed, so there is no cause for a third dial even after ten
    // minutes more.
    expect(host.tcpConnect).toHaveBeenCalledTimes(2);
  });

  test('opens a serial port again after a write that stalled', async () => {
    const port = allowSerialPort(1);
    // Without a desktop host the service has to use the browser's port.
    vi.stubGlobal('desktopHostAPI', undefined);
    vi.stubGlobal('navigator', { serial: { getPorts: async () => [port] } });
    await service.connect(add('', { type: 'usb' }).id);
    // A write that never ends, as when the printer stops taking data. Opening the port again
    // replaces this stream with a working one.
    port.writable = new WritableStream({ write: () => new Promise(() => {}) });
    const problem = expect.stringContaining('check its power, paper and cover');
    expect(await within(10_000, service.print('job'))).toMatchObject({ queued: true, problem });
    await vi.advanceTimersByTimeAsync(31_000);
    // The job is on paper exactly once, after the port was opened anew.
    expect(paper).toEqual({ usb1: 'job' });
  });

  test('shares one Bluetooth link, sends whole jobs in small pieces, and opens no chooser unasked', async () => {
    const pieces: string[] = [];
    const write = async (bytes: Uint8Array) => void pieces.push(String.fromCharCode(...bytes));
    const characteristic = { properties: { write: true }, writeValueWithResponse: write };
    // A plain object in place of the browser's link; connect sets the flag that shows whether the
    // link is up.
    const gatt = {
      connected: false,
      connect: vi.fn(async () => Object.assign(gatt, { connected: true }) && undefined),
      getPrimaryService: async () => ({ getCharacteristics: async () => [characteristic] }),
    };
    // A real event target, so that the loss of the link can be announced by an event below.
    const device = Object.assign(new EventTarget(), { gatt });
    const requestDevice = vi.fn(async () => device);
    vi.stubGlobal('navigator', { bluetooth: { requestDevice } });
    // Two entries in the list that reach the same device, so their jobs must take turns on one
    // link.
    const [a, b] = [add('a', { type: 'bluetooth' }), add('b', { type: 'bluetooth' })];
    await service.connect(a.id);

    // The keep-alive falls due in the middle of the first job.
    await vi.advanceTimersByTimeAsync(24_970);
    // Both jobs start together: 45 bytes make pieces of 20, 20 and 5, and 21 bytes make 20 and 1.
    await within(500, Promise.all([service.print('a'.repeat(45)), service.print('b'.repeat(21), { printerId: b.id })]));
    // The three bytes DLE EOT 1 ask for the printer's status. They come after the whole first job,
    // as inside it they would end up in the middle of its data.
    expect(pieces).toEqual(['a'.repeat(20), 'a'.repeat(20), 'aaaaa', '\x10\x04\x01', 'b'.repeat(20), 'b']);

    gatt.connected = false;
    gatt.connect.mockClear().mockRejectedValue(new Error('Out of range'));
    device.dispatchEvent(new Event('gattserverdisconnected'));
    expect(await within(120_000, service.print('late'))).toMatchObject({ queued: true });
    // Three tries in two minutes, and then the job is left in the queue.
    expect(gatt.connect).toHaveBeenCalledTimes(3);
    // The one chooser belongs to the first connect. Reconnecting uses the device already chosen,
    // since a browser opens a chooser only at a user's action.
    expect(requestDevice).toHaveBeenCalledOnce();
  });
});

test('draws the QR code for the same paper as the text', async () => {
  // Added with 80mm like the others; only the 58 in its name makes it narrow, and text and picture
  // must both follow that.
  add('narrow', { name: 'Shop XP-58' });
  await within(5000, service.printReceipt({ ...cashReceipt(), fiscal: { id: 'abc', mode: 'simulator' } }));
  const [text = '', image = ''] = (paper.narrow ?? '').split('\x1dv0');
  expect(text).toContain(`\n${'='.repeat(32)}\n`);
  // The character after the mode byte is the low byte of the width in bytes: 48 times 8 gives the
  // 384 dots of a 58mm printer.
  expect(image.charCodeAt(1) * 8).toBe(384);
});
