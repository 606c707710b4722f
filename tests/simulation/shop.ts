// A cloud, its tills and the books, for the length of one day.
import { reportOf } from '#lib/attempt.ts';
import { createDice, type Dice } from '#lib/dice.ts';
import { setRandomSource } from '#lib/ids.ts';
import { SECOND_MS, setClock } from '#lib/time.ts';
import { settleDueDocuments } from '../../cloud/fiscal/stamping.ts';
import { lostMoney } from '../../cloud/sales/lost-money.ts';
import { type RunningCloud, startCloud } from '../../cloud/server.ts';
import { Backup } from './backup.ts';
import { Books } from './books.ts';
import { Glances } from './glance.ts';
import type { Deed } from './room.ts';
import { DEEDS, isFairRefusal, ROOMS } from './rooms.ts';
import { type Program, Till, type TillSetup } from './till.ts';
import { Timeline } from './timeline.ts';

/** The person at a till, who does one thing after the other. */
interface Hands {
  done: Promise<unknown>;
  doing: Deed | null;
}

export class Shop {
  readonly time = new Timeline();
  readonly books = new Books(() => this.time.now);
  readonly tills: Till[] = [];
  /** What went wrong on the way. */
  readonly problems: string[] = [];
  cloud!: RunningCloud;
  backup!: Backup;
  readonly #hands = new Map<Till, Hands>();

  async open(program: Program, seed: number, setups: TillSetup[]): Promise<void> {
    const { time } = this;
    const dice = createDice(seed);
    setClock(() => time.now);
    setRandomSource(createDice(dice.seed()).bytes);
    const running = await startCloud({ dataFile: ':memory:', test: false, stampsByItself: false });
    // Nobody would be told of what the owner does.
    running.cloud.db.whenMoneyChanged = () => {
      for (const { saleId, cents } of lostMoney(running.cloud))
        this.problems.push(`${cents} that came in for the sale ${saleId} is no longer expected`);
    };
    this.backup = new Backup(running);
    this.cloud = { ...running, fetch: this.backup.fetch };
    // On a real timer, the stamps would fall elsewhere each time that a day is played.
    const stamp = () => {
      void this.backup.follow(() => settleDueDocuments(this.cloud.cloud));
      time.after(5 * SECOND_MS, stamp);
    };
    stamp();
    for (const room of ROOMS) room.prepare?.(this, setups);
    for (const setup of setups) {
      const till = new Till(setup, { program, time, cloud: this.cloud, dice: createDice(dice.seed()) });
      this.tills.push(till);
      await time.finish(till.install());
      this.#hands.set(till, { done: Promise.resolve(), doing: null });
    }
    time.log.length = 0;
    const glances = new Glances(this);
    for (const till of this.tills)
      till.onCycleEnd = () => glances.look(till).catch((error) => void this.problems.push(String(error.stack)));
  }

  async close(): Promise<void> {
    for (const till of this.tills) await till.kill();
    await this.cloud.close();
    setClock();
    setRandomSource();
  }

  /** Begins once the person is free, and runs beside whatever the till is syncing. */
  begin(till: Till, name: string, dice: Dice): Promise<unknown> {
    const plan = DEEDS.get(name);
    if (!plan) throw new Error(`No room has the deed "${name}"`);
    const hands = this.#hands.get(till) as Hands;
    const perform = async () => {
      hands.doing = await plan(till, dice, this.books);
      if (!hands.doing) return;
      this.time.note(till.name, hands.doing.told);
      await hands.doing.act();
      hands.doing.book(this.books);
    };
    hands.done = hands.done
      .then(perform)
      .catch((error) => {
        this.time.note(till.name, `is refused: ${reportOf(error)}`);
        if (!isFairRefusal(reportOf(error))) this.problems.push(`${name} failed: ${reportOf(error)}`);
      })
      .finally(() => {
        hands.doing = null;
      });
    return hands.done;
  }

  everybodyDone(): Promise<unknown> {
    return this.time.finish(Promise.all([...this.#hands.values()].map((hands) => hands.done)));
  }

  async #kill(till: Till): Promise<void> {
    this.time.note(till.name, 'page killed');
    await till.kill();
    const deed = this.#hands.get(till)?.doing;
    if (deed && (await till.read(...deed.proof)).length > 0) deed.book(this.books);
  }

  #reopen(till: Till): void {
    this.#hands.set(till, { done: till.reopen(), doing: null });
  }

  /** Kills the page wherever it stands, and loads a new one. */
  async reload(till: Till, whileClosed = () => {}): Promise<void> {
    await this.#kill(till);
    whileClosed();
    this.#reopen(till);
  }

  /** The till starts with an older state of its file. */
  async putCopyBack(till: Till): Promise<void> {
    await this.#kill(till);
    till.putCopyBack();
    this.#reopen(till);
  }

  async closeFor(ms: number): Promise<void> {
    for (const till of this.tills) await this.#kill(till);
    await this.time.pass(ms);
    for (const till of this.tills) this.#reopen(till);
  }
}
