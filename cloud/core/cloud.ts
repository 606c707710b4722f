import { randomHex } from '#lib/ids.ts';
import { createSignal } from '#lib/signal.ts';
import { nowMs, toIso } from '#lib/time.ts';
import type { JsonRecord } from '#lib/values.ts';
import { ChangeLog, entityIdOf, type LoggedChange, type RowChange } from './change-log.ts';
import { Database, type Stored } from './database.ts';
import { TABLE_NAMES, type TableName } from './tables.ts';

/** A real-time event that no changed row stands for. */
interface Announcement {
  audience: string;
  /** Only this device of the audience. */
  deviceKey?: string;
  event: string;
  payload?: unknown;
}

/** A field whose standing value took the place of somebody's change. */
export interface Replaced {
  table: TableName;
  field: string;
  /** The row with the value that counts no more, and with the one that does. */
  lost: Record<string, Stored>;
  won: Record<string, Stored>;
  loser: string | null;
  winner: string | null;
  /** Whose session has brought the change that counts, if it came now. */
  sentBy?: string | null;
}

export interface Commit {
  changes: LoggedChange[];
  announcements: Announcement[];
  /** The device whose request this was. */
  deviceKey: string | null;
}

export const DEFAULT_SETTINGS = {
  page_size: 200,
  retention_days: 30,
  oplog_changefeed: true,
  provider_refunds: true,
  wallet_outcomes: false,
  payout_outcome: 'paid',
  /** The published release: `version`, `minSupportedVersion`, `forceUpdate`, `releaseNotes` and so on. */
  release: null as object | null,
  /** Holds the installers that are handed out. */
  releases_folder: '.data/releases',
  fiscal_outcome: 'stamped' as 'stamped' | 'failed' | 'callback_needed' | 'reprint_needed',
  fiscal_delay_ms: 2000,
};

/** A one-time code, and the device that asked for it. */
export interface SentCode {
  code: string;
  /** What it is for, and where it counts. */
  line: string;
  sentMs: number;
  /** How long the next one has to wait. */
  nextAfterMs: number;
  askedBy: string | null;
  wrongTries: number;
  /** The device that has used it, which may not have had the answer. */
  usedBy?: string;
}

/** What may be lost at a restart. */
const freshMemory = () => ({
  /** The last two of each line, by phone. */
  codes: new Map<string, SentCode[]>(),
  wrongTries: new Map<string, number[]>(),
  /** The times at which pages of the time pull ended while more was to come. */
  pageEnds: new Set<number>(),
  /** When a device last knew what this cloud does not. The next push that is saved notes it for good. */
  setBackHeardAt: '',
  /** The latest time at which the cloud had told a device of such a place. */
  lostPlaceToldMs: 0,
  /** Whether anything has gone on under another id, which hardly ever happens, and every new row asks. */
  hasLeftIds: undefined as boolean | undefined,
});

const changeKey = ({ table, row }: Pick<RowChange, 'table' | 'row'>): string => `${table}:${entityIdOf(table, row)}`;

/** One running cloud: its data, its clock and its log. Every request is handled in one synchronous `write`. */
export class Cloud {
  readonly db: Database;
  readonly log: ChangeLog;
  readonly secret: string;
  readonly committed = createSignal<Commit>('[cloud]');
  readonly isForTests: boolean;
  /** Where pictures are served, up to their path. */
  readonly mediaUrl: string;
  /** The `store_devices` id behind each open socket. */
  readonly online = new Map<string, string>();
  settings = { ...DEFAULT_SETTINGS };
  memory = freshMemory();
  clockOffsetMs = 0;
  deviceKey: string | null = null;
  /** Whose request is being answered, or who made the change that it brings. */
  userId: string | null = null;
  /** The colleague whose session brings that change. */
  senderId: string | null = null;
  /** Who has made it. Where only the device says so that need not be `userId`, who has sent it then, and is read about. */
  saidWorkerId: string | null = null;
  /** When a device made the change that it brings, by this clock. Null for what is done now. */
  madeMsOf: ((field: string) => number) | null = null;

  /** What its device had heard by then of the outlet, where the change was refused before and has waited since. */
  heardMs: number | null = null;

  /** What the form that is being saved held when it was opened, of the fields that it changes. */
  loaded: JsonRecord | null = null;
  /** What others have changed since, and the form did not show. */
  replaced: Replaced[] = [];
  /** Of whom others read by what runs. */
  readonly toldOf = new Set<string | null>();
  /** What it sets of what people fill in, where that stood otherwise. */
  edited: Pick<Replaced, 'table' | 'field' | 'won'>[] = [];

  #sentBefore: string | null | undefined;
  /** The last time that was written: a row bears several. */
  #stamp = { ms: 0, iso: toIso(0) };
  readonly #unlogged = new Map<string, RowChange>();
  #changes: LoggedChange[] = [];
  #announcements: Announcement[] = [];
  #depth = 0;

  constructor(options: { dataFile: string; isForTests: boolean; mediaUrl: string }) {
    this.db = new Database(options.dataFile);
    this.log = new ChangeLog(this.db);
    this.isForTests = options.isForTests;
    this.mediaUrl = options.mediaUrl;
    const known = this.db.get('cloud_state', 'secret')?.value;
    this.secret = known ?? randomHex(32);
    const keep = 'INSERT OR IGNORE INTO cloud_state (id, value) VALUES (?, ?)';
    this.db.run(keep, 'secret', this.secret);
    this.db.run(keep, 'author_tokens_name_devices', this.nowIso());
    // A new cloud has never told of a place without signing it.
    this.db.run(keep, 'feed_marks_signed', known ? this.nowIso() : toIso(0));
    if (!this.db.get('cloud_state', 'sign_ins_noted')) {
      this.db.run(`INSERT OR IGNORE INTO sign_ins (user_id, store_id, device_id)
        SELECT user_id, store_id, device_id FROM sessions WHERE store_id IS NOT NULL AND device_id IS NOT NULL`);
      this.db.run(keep, 'sign_ins_noted', this.nowIso());
    }
  }

  /** Who has the money or the goods. */
  get workerId(): string | null {
    return this.saidWorkerId ?? this.userId;
  }

  /** Whose session has brought what is told now, or whose had, where it was noted before: several have a space between them. */
  get sentBy(): string | null {
    return this.#sentBefore === undefined ? (this.senderId ?? this.userId) : this.#sentBefore;
  }

  /** For what was noted before, or written by others than those who send it. Null: the cloud has done it alone. */
  asSentBy<T>(senders: string | null, work: () => T): T {
    this.#sentBefore = senders;
    try {
      return work();
    } finally {
      this.#sentBefore = undefined;
    }
  }

  /** A device brings what runs, and may have kept it for days. */
  get isUpload(): boolean {
    return this.madeMsOf !== null;
  }

  now(): number {
    return nowMs() + this.clockOffsetMs;
  }

  nowIso(): string {
    const ms = this.now();
    if (this.#stamp.ms !== ms) this.#stamp = { ms, iso: toIso(ms) };
    return this.#stamp.iso;
  }

  /** Saves all of `work` with its log entries, or nothing. Listeners hear of it after the outermost commit. */
  write<T>(work: () => T): T {
    this.logChanges();
    const [changeCount, announcementCount] = [this.#changes.length, this.#announcements.length];
    this.#depth += 1;
    try {
      return this.db.transaction(() => {
        const result = work();
        this.logChanges();
        return result;
      });
    } catch (error) {
      this.#unlogged.clear();
      this.#changes.length = changeCount;
      this.#announcements.length = announcementCount;
      throw error;
    } finally {
      this.#depth -= 1;
      if (this.#depth === 0) this.#tellListeners();
    }
  }

  /**
   * For what is due by now, of whomever: it is not the work of who has called. A record that can't be saved keeps nobody else
   * from sending theirs.
   */
  each<T>(due: Iterable<T>, work: (item: T) => void): void {
    const { userId } = this;
    this.userId = null;
    for (const item of due) {
      try {
        this.write(() => work(item));
      } catch (error) {
        console.error('[cloud] What was due could not be done:', item, error);
      }
    }
    this.userId = userId;
  }

  #tellListeners(): void {
    const commit = { changes: this.#changes, announcements: this.#announcements, deviceKey: this.deviceKey };
    this.#changes = [];
    this.#announcements = [];
    this.deviceKey = null;
    this.userId = null;
    this.edited = [];
    if (commit.changes.length + commit.announcements.length > 0) this.committed.emit(commit);
  }

  /** A row changed twice is logged once: a new one before its children, an old one after what changed it. */
  noteChange(change: RowChange): void {
    const key = changeKey(change);
    const earlier = this.#unlogged.get(key);
    const isNew = earlier?.operation === 'create' && change.operation !== 'delete';
    if (!isNew) this.#unlogged.delete(key);
    const before = earlier ? earlier.before : change.before;
    const operation = isNew ? 'create' : change.operation;
    const { userId: by, workerId, sentBy } = this;
    this.#unlogged.set(key, { ...change, before, by, workerId, sentBy, operation });
  }

  /** What the running request has changed until now, in order. */
  get changes(): readonly LoggedChange[] {
    return this.#changes;
  }

  hasUnloggedChange(table: RowChange['table'], row: RowChange['row']): boolean {
    return this.#unlogged.has(changeKey({ table, row }));
  }

  logChanges(): void {
    for (const change of this.#unlogged.values()) this.#changes.push(this.log.record(change, this.now()));
    this.#unlogged.clear();
  }

  announce(announcement: Announcement): void {
    this.#announcements.push(announcement);
  }

  wipe(restartLog: boolean): void {
    for (const table of TABLE_NAMES) {
      this.db.run(table === 'cloud_state' ? "DELETE FROM cloud_state WHERE id <> 'secret'" : `DELETE FROM ${table}`);
    }
    this.log.clear(restartLog);
    this.settings = { ...DEFAULT_SETTINGS };
    this.memory = freshMemory();
    this.clockOffsetMs = 0;
  }
}
