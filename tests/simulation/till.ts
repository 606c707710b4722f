// One device: a database and a storage that last, and a page on top of them that can die between any two statements.
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { format } from 'node:util';
import { compileFunction } from 'node:vm';
import type { Connection, DatabaseDriver } from '#db/driver/protocol.ts';
import type { SqlParams } from '#db/types.ts';
import type { Dice } from '#lib/dice.ts';
import { MINUTE_MS } from '#lib/time.ts';
import { asRecord, asRecords, type JsonRecord, parseJson } from '#lib/values.ts';
import type { OutboxRow } from '#services/outbox/types.ts';
import { nodeDriver } from '#tests/node-driver.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, type DemoOutletKey, type DemoPersonKey } from '../../cloud/demo/business.ts';
import type { RunningCloud } from '../../cloud/server.ts';
import { Line } from './line.ts';
import { relayEvents } from './socket.ts';
import type { Appointment, Timeline } from './timeline.ts';

export type Page = typeof import('./page.ts');

const GLOBALS = [
  'globalThis',
  'window',
  'console',
  'performance',
  'setTimeout',
  'setInterval',
  'clearTimeout',
  'clearInterval',
] as const;

export type Program = (globals: Record<(typeof GLOBALS)[number], unknown>) => Page;

export function compileProgram(script: string): Program {
  // A module may ask for its own address.
  const address = join(import.meta.dirname, 'simulated-page.js');
  const run = compileFunction(script, ['exports', 'require', '__filename', ...GLOBALS], {
    filename: 'simulated-page.js',
  });
  const require = createRequire(import.meta.url);
  return (globals) => {
    const page = {};
    run(page, require, address, ...GLOBALS.map((name) => globals[name]));
    return page as Page;
  };
}

export interface TillSetup {
  name: string;
  person: DemoPersonKey;
  outlet: DemoOutletKey;
  /** How far its clock is ahead. */
  skewMs: number;
  hearsEvents?: boolean;
  /** Healers would hide a fault of the feed or of an event, so some days go without. */
  heals?: boolean;
  /** An earlier build, until it is updated. */
  earlier?: Program;
}

export interface Surroundings {
  program: Program;
  cloud: RunningCloud;
  time: Timeline;
  dice: Dice;
}

/** A queued change, by the time of its last step. */
const markOf = ({ id, payload }: JsonRecord): string => `${id} ${asRecord(payload).updated_at}`;

function createStorage() {
  const entries = new Map<string, string>();
  return {
    getItem: (key: string) => entries.get(key) ?? null,
    setItem: (key: string, value: string) => entries.set(key, value),
    removeItem: (key: string) => entries.delete(key),
    key: (index: number) => [...entries.keys()][index],
    get length() {
      return entries.size;
    },
  };
}

export class Till {
  readonly name: string;
  readonly storeId: string;
  readonly line: Line;
  /** What its pages have logged as warnings and errors. */
  readonly complaints: string[] = [];
  readonly heals: boolean;
  isDamaged = false;
  /** Runs before anything else on the till goes on. */
  onCycleEnd?: () => Promise<void>;
  page!: Page;
  #life = { isAlive: false };
  #skewMs: number;
  #unseenSkewMs: number;
  #connection: Connection | null = null;
  #copy: Uint8Array | null = null;
  #putBackAt = -Infinity;
  readonly #file = nodeDriver();
  readonly #storage = { localStorage: createStorage(), sessionStorage: createStorage() };
  #setup: TillSetup;
  readonly #around: Surroundings;

  constructor(setup: TillSetup, around: Surroundings) {
    this.name = setup.name;
    this.heals = setup.heals ?? false;
    this.storeId = DEMO_OUTLETS[setup.outlet].id;
    this.line = new Line({ ...around, name: setup.name });
    this.#skewMs = setup.skewMs;
    this.#unseenSkewMs = setup.skewMs;
    this.#setup = setup;
    this.#around = around;
  }

  get outlet(): DemoOutletKey {
    return this.#setup.outlet;
  }

  get userId(): string {
    return DEMO_PEOPLE[this.#setup.person].id;
  }

  get person(): string {
    return DEMO_PEOPLE[this.#setup.person].name;
  }

  get skewMs(): number {
    return this.#skewMs;
  }

  /** Statements take a moment each and keep their order, as with the worker. */
  #database(later: (run: () => unknown, ms: number) => void): DatabaseDriver {
    const { time, dice } = this.#around;
    let freeAt = 0;
    return {
      ...this.#file,
      open: async (onLost) => {
        const connection = await this.#file.open(onLost);
        this.#connection = connection;
        return {
          ...connection,
          send: (request) =>
            new Promise((resolve) => {
              freeAt = Math.max(freeAt, time.now) + dice.between(0, 3);
              later(() => resolve(connection.send(request)), freeAt - time.now);
            }),
        };
      },
    };
  }

  #load(): void {
    const { program, time, dice, cloud } = this.#around;
    const life = { isAlive: true };
    const later = (run: () => unknown, ms = 0) => time.after(ms, () => life.isAlive && void run());
    const cancel = (timer?: Appointment) => timer && Object.assign(timer, { run: null });
    const repeat = (run: () => unknown, ms: number) => {
      const timer: Appointment = { at: 0, run };
      const tick = () => {
        if (timer.run) later(tick, ms);
        timer.run?.();
      };
      later(tick, ms);
      return timer;
    };
    const complain = (...parts: unknown[]) => {
      const [text = ''] =
        format(...parts)
          .replaceAll(/\n +at .*/g, '')
          .replaceAll(/\s+/g, ' ')
          .match(/.{1,300}/) ?? [];
      this.complaints.push(text);
      time.note(this.name, `    ! ${text}`);
    };
    const ignore = () => {};
    /** The card gateway's window, in which the customer pays at once. */
    const open = (address: string) => void cloud.fetch(new Request(`${address}/pay`, { method: 'POST' }));
    const window = { ...this.#storage, addEventListener: ignore, removeEventListener: ignore, open, parent: {} };
    window.parent = window;
    this.#life = life;
    this.page = (this.#setup.earlier ?? program)({
      globalThis: { window },
      window,
      console: { debug: ignore, info: ignore, log: ignore, warn: complain, error: complain },
      // The app reads in smaller parts where reading takes long. On a busy machine the day would go otherwise.
      performance: { now: () => time.now },
      setTimeout: later,
      setInterval: repeat,
      clearTimeout: cancel,
      clearInterval: cancel,
    });
    this.page.wire({
      now: () => time.now + this.#skewMs,
      randomBytes: dice.bytes,
      database: this.#database(later),
      fetch: this.line.fetchFor(() => life.isAlive),
    });
    this.page.setNetworkOnline(this.line.isUp);
    this.page.syncEvents.subscribe((isSyncing) => {
      if (!isSyncing && life.isAlive) void this.onCycleEnd?.();
    });
    if (this.heals) this.page.wireHealers();
    if (!this.#setup.hearsEvents) return;
    this.page.initializeRealtimeSyncHandlers();
    relayEvents(this, this.#around, () => life.isAlive);
  }

  async #signIn(): Promise<void> {
    const { phone, passcode } = DEMO_PEOPLE[this.#setup.person];
    await this.page.login(phone, passcode, this.storeId);
  }

  /** A session ends when the answer that renewed it is lost for more than a minute, or when a night has passed. */
  async signInIfAsked(): Promise<void> {
    const { isAuthenticated, authMode, user } = this.page.useAuthStore.getState();
    if (isAuthenticated && (authMode === 'online' || !this.line.isUp)) return;
    this.#around.time.note(this.name, 'signs in again');
    const { phone, passcode } = DEMO_PEOPLE[this.#setup.person];
    if (!this.line.isUp) await this.page.loginWithOfflinePasscode({ phone, passcode, storeId: this.storeId });
    // A page that began without a network, on a till whose data was cleared, asks for the phone number too.
    else if (isAuthenticated && user?.phone) await this.page.reconnectOnlineWithPasscode(passcode);
    else await this.#signIn();
  }

  /** Whoever is not known here can't sign in without a network, and leaves it to the one before. */
  async changeHands(person: DemoPersonKey): Promise<void> {
    const before = this.#setup;
    await this.page.logout();
    for (const setup of [{ ...before, person }, before, before]) {
      this.#setup = setup;
      const { phone, passcode } = DEMO_PEOPLE[setup.person];
      const offline = () => this.page.loginWithOfflinePasscode({ phone, passcode, storeId: this.storeId });
      const isIn = await (this.line.isUp ? this.#signIn().catch(offline) : offline()).then(
        () => true,
        () => false,
      );
      if (isIn) return;
    }
  }

  /** The first start: sign in, download the outlet, start syncing. */
  async install(): Promise<void> {
    this.#load();
    await this.#signIn();
    await this.page.downloadAndBootstrapStore(this.storeId);
    this.page.startSync();
    this.page.noteFirstScreen();
  }

  /** A later start, as the app's shell makes it. */
  async reopen(): Promise<void> {
    this.#load();
    await this.page.checkAuth();
    this.page.startSync();
    this.page.noteFirstScreen();
  }

  /** From its next start. */
  update(): void {
    this.#setup = { ...this.#setup, earlier: undefined };
  }

  /** No statement, timer or answer reaches the page any more; its open transaction is lost. */
  async kill(): Promise<void> {
    this.#life.isAlive = false;
    await this.#connection?.close();
    // One that was to be replaced takes its place again.
    this.#file.undoReplacement();
  }

  setOnline(isOnline: boolean): void {
    this.line.isUp = isOnline;
    this.page.setNetworkOnline(isOnline);
  }

  setClockBack(ms: number): void {
    this.#skewMs -= ms;
  }

  /** While its page is closed. */
  setClockBackUnseen(ms: number): void {
    this.#skewMs -= ms;
    this.#unseenSkewMs -= ms;
  }

  /** By how much its pages have seen its clock being set forward. */
  get setMs(): number {
    return this.#skewMs - this.#unseenSkewMs;
  }

  /** Whether a transaction of the page is open, which a look into the file would end. */
  async isWriting(): Promise<boolean> {
    const probe = { op: 'first', sql: 'SELECT 1', params: [], inTransaction: true } as const;
    return (await this.#connection?.send(probe).catch(() => null)) != null;
  }

  /** What has not gone up. Null while that can't be told, as during a repair. */
  async unsentMarks(): Promise<string[] | null> {
    if (await this.isWriting()) return null;
    const unsent = this.peek<JsonRecord>(`SELECT id, payload FROM sync_queue WHERE sync_status <> 'synced'`);
    return unsent.then((rows) => rows.map(markOf)).catch(() => null);
  }

  /** Whether all that has not gone up has a value there. False while that can't be told. */
  async #hasAllSaid(column: keyof OutboxRow): Promise<boolean> {
    if (await this.isWriting()) return false;
    return this.peek(`SELECT 1 FROM sync_queue WHERE sync_status <> 'synced' AND ${column} IS NULL`)
      .then((rows) => rows.length === 0)
      .catch(() => false);
  }

  /** Whether all that has not gone up proves whose it is. */
  async isProven(): Promise<boolean> {
    return !this.isRecovering && (await this.#hasAllSaid('outbox_author_token'));
  }

  /** Keeps the file as it is now, to be found again later. */
  copyFile(): void {
    this.#copy = this.#file.copyFile();
  }

  forgetCopy(): void {
    this.#copy = null;
  }

  /** Call while no page has the file, and only if what is unsent stands in the backup beside it. */
  putCopyBack(): void {
    if (!this.#copy) return;
    this.#file.putBack(this.#copy);
    this.#putBackAt = this.#around.time.now;
  }

  /** Its outbox may still lack what the backup has. */
  get isRecovering(): boolean {
    return this.#around.time.now - this.#putBackAt < MINUTE_MS;
  }

  get wasPutBack(): boolean {
    return this.#putBackAt > -Infinity;
  }

  get hasCopy(): boolean {
    return this.#copy !== null;
  }

  /** Whether the backup beside the file holds just that. */
  hasBackupOf(marks: readonly string[]): boolean {
    const { localStorage } = this.#storage;
    const names = Array.from({ length: localStorage.length }, (_, index) => localStorage.key(index) ?? '');
    const backups = names.map((name) => localStorage.getItem(name) ?? '').filter((text) => text.includes('"queue":'));
    const queued = backups.flatMap((text) => asRecords(asRecord(parseJson(text)).queue).map(markOf));
    return marks.every((mark) => queued.includes(mark)) && queued.every((mark) => marks.includes(mark));
  }

  /** Looks into the file beside the page, in no time. */
  async peek<T>(sql: string, ...params: SqlParams): Promise<T[]> {
    return ((await this.#connection?.send({ op: 'all', sql, params })) ?? []) as T[];
  }

  /** Looks into the file while no page has it. */
  async read<T>(sql: string, ...params: SqlParams): Promise<T[]> {
    const connection = await this.#file.open(() => {});
    return (await connection.send({ op: 'all', sql, params })) as T[];
  }
}
