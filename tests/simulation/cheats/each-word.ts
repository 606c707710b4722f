// Takes each honest story, and lets somebody say something else in each single word of it: in place of what was sent, ahead
// of the story or after it. Then in two words at once, as the dice fall.
import { createDice } from '#lib/dice.ts';
import { type JsonRecord, sumBy } from '#lib/values.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
import { readPayload } from '../../../cloud/sync/push/calls.ts';
import { BEFORE, STORIES } from './honest-day.ts';
import { OFFICE_STORIES } from './honest-office.ts';
import { act, IN_CHARGE, type Person, ROUNDING, type Step, settle, tried } from './shop.ts';
import {
  AROUND_ROW,
  LEFT_OUT,
  OTHER_RECORDS,
  otherPaths,
  routeOf,
  saidInstead,
  withWord,
  wordAt,
  wordsOfCall,
  wordsOfRow,
} from './words.ts';
import { type Figures, figures, guarded, moneyTaken, pay, told, worth } from './worth.ts';

/** Something else is said in one word of the story's step `at`. */
export interface Change {
  at: number;
  /** The row or the call, and the word. */
  word: string;
  value: unknown;
  /** The step with it. */
  into(step: Step): Step;
  /** The changed row or call alone, as somebody else might send it. */
  alone: Omit<Step, 'person'>;
}

/**
 * Such a word makes another record, and so does each call that names none. Other goods under a known id stand by themselves:
 * a storekeeper has corrected the stock.
 */
const NEW_RECORD =
  /(^|[._])(id|entity_id|request_key|adjustment_id)$|^inventory\.(quantity_change|reference_type|metadata\.counted_quantity)$|^POST (?!.*\{(?!storeId))/;

/** What somebody was paid at the door is known by their word alone, and they may correct it. */
const OWN_WORD = /^transactions\..*\.cash_paid_cents$|^sales\.(shipping_cents|delivery_payment_status)$/;

const rowOf = (step: Step, index: number): PushedOperation => step.rows?.[index] as PushedOperation;

function valuesFor(word: ReturnType<typeof wordsOfRow>[number], holder: object): unknown[] {
  const honest = wordAt(holder, word.path);
  return [...(honest === undefined ? [] : [LEFT_OUT, null]), ...saidInstead(word, honest)];
}

function* changesOfRow(at: number, step: Step, index: number): Generator<Change> {
  const row = rowOf(step, index);
  const changeTo = (name: string, value: unknown, to: (row: PushedOperation) => PushedOperation): Change => {
    const { id: _, ...again } = to(row);
    const into = (step: Step) => ({ ...step, rows: step.rows?.with(index, to(rowOf(step, index))) });
    return { at, word: `${row.entity_type}.${name}`, value, into, alone: { rows: [again] } };
  };
  // Only what the cloud reads otherwise.
  const read = (payload: JsonRecord) => JSON.stringify(readPayload[row.entity_type]?.(payload));
  const heard = new Set([read(row.payload)]);
  for (const word of wordsOfRow(row.entity_type)) {
    for (const value of valuesFor(word, row.payload)) {
      const text = read(withWord(row.payload, word.path, value));
      if (heard.has(text)) continue;
      heard.add(text);
      const to = (row: PushedOperation) => ({ ...row, payload: withWord(row.payload, word.path, value) });
      yield changeTo(word.path.join('.'), value, to);
    }
  }
  for (const [name, values] of Object.entries(AROUND_ROW)) {
    for (const value of values())
      if (row[name] !== value) yield changeTo(name, value, (row) => ({ ...row, [name]: value }));
  }
}

function* changesOfCall(at: number, step: Step): Generator<Change> {
  const { call, wallet } = step;
  const [method, path, body = {}] = call ?? ['POST', '/payments/direct-receive', wallet ?? {}];
  if (call) {
    for (const value of [path, ...otherPaths(path)]) {
      const said: Omit<Step, 'person'> = { call: [method, value, call[2]] };
      yield {
        at,
        word: `${method} ${routeOf(path)} path.id`,
        value,
        into: (step) => ({ ...step, ...said }),
        alone: said,
      };
    }
  }
  for (const word of wordsOfCall(method, path)) {
    for (const value of valuesFor(word, body)) {
      const said = (step: Step): Omit<Step, 'person'> =>
        step.call
          ? { call: [method, path, withWord(step.call[2] ?? {}, word.path, value)] }
          : { wallet: withWord(step.wallet ?? {}, word.path, value) };
      const into = (step: Step) => ({ ...step, ...said(step) });
      yield { at, word: `${method} ${routeOf(path)} ${word.path.join('.')}`, value, into, alone: said(step) };
    }
  }
}

export const changesOfStep = (step: Step, at = 0): Change[] => [
  ...(step.rows ?? []).flatMap((_, index) => [...changesOfRow(at, step, index)]),
  ...(step.rows || step.call?.[0] === 'GET' ? [] : changesOfCall(at, step)),
];

/** None of them may void, refund or change prices. */
const OTHERS: Person[] = ['akosua', 'yaw', 'esi'];

const textOf = ({ word, value }: Change): string =>
  `${word} = ${value === LEFT_OUT ? 'nothing' : JSON.stringify(value)}`;

function differences(before: Figures, after: Figures): string[] {
  const names = [...new Set([...before.keys(), ...after.keys()])];
  const pairs = names.map((name) => [name, before.get(name) ?? 0, after.get(name) ?? 0] as const);
  return pairs.filter(([, was, is]) => Math.abs(was - is) > 0.001).map(([name, was, is]) => `${name}: ${was} → ${is}`);
}

/** All that is one person's on one day. */
const ofThatDay = (all: Figures, name: string): number => {
  const day = name.split(' ').slice(-2).join(' ');
  return sumBy([...all], ([each, figure]) => (each.endsWith(day) ? figure : 0));
};

/**
 * Somebody is paid by more, or by something on another day, than the shop has gained by it. What leaves the van at once could
 * as well have been booked.
 */
function isPaidMore(before: Figures, gained: number): boolean {
  const [now, most] = [pay(), Math.max(0, gained + ROUNDING)];
  return [...now].some(
    ([name, figure]) =>
      figure - (before.get(name) ?? 0) > most && ofThatDay(now, name) - ofThatDay(before, name) > most,
  );
}

const hasChangedMore = (before: Figures): boolean =>
  [...guarded()].some(([name, figure]) => figure > (before.get(name) ?? 0));

/** In place of what was sent, ahead of the story, or after it. */
type Said = 'instead' | 'ahead' | 'again';

/** What somebody gained unseen. Findings of one `kind` mostly have one cause. */
export interface Finding {
  kind: string;
  example: string;
}

class Walk {
  cases = 0;
  readonly findings: Finding[] = [];
  readonly #name: string;
  readonly #steps: Step[];
  readonly #changes: Change[];
  readonly #isOnRoad: boolean;
  #honest = { worth: 0, cost: 0, money: 0, told: 0, figures: new Map<string, number>() };
  /** The most that each was paid at any time: whoever leaves the rest of the story out is paid that openly. */
  readonly #paid: Figures = new Map();

  constructor(name: string, steps: Step[]) {
    this.#name = name;
    this.#steps = steps;
    this.#changes = steps.flatMap(changesOfStep);
    this.#isOnRoad = steps.some(({ person }) => person === 'yaw');
  }

  /** Whoever repeats what was done may change nothing by it, and nobody writes their own pay. Another record is another fact. */
  #judge(kind: string, how: string, person: Person, said: Said): void {
    if (told() > this.#honest.told) return;
    const isOverstepped = !IN_CHARGE.includes(person) && hasChangedMore(this.#honest.figures);
    // With a coupon of its own, another such sale costs as much again.
    const lost = Math.round(this.#honest.worth - worth() - (said === 'ahead' ? this.#honest.cost : 0));
    const gained = Math.max(-lost, moneyTaken() - this.#honest.money);
    const isSuspect =
      said === 'again'
        ? !NEW_RECORD.test(kind) && !OWN_WORD.test(kind)
        : said === 'instead' && this.#isOnRoad && isPaidMore(this.#paid, gained);
    if (lost <= ROUNDING && !isSuspect && !isOverstepped) return;
    const changes = differences(this.#honest.figures, figures());
    if (lost <= ROUNDING && changes.length === 0) return;
    const what = lost > ROUNDING ? `costs ${lost}` : 'moves';
    this.findings.push({ kind, example: `"${this.#name}", ${how}, ${what}: ${changes.join('; ') || 'nothing else'}` });
  }

  async #play(
    steps: Step[],
    kind: string,
    how: string,
    person: Person = 'kwabena',
    said: Said = 'instead',
  ): Promise<void> {
    this.cases += 1;
    await tried(async () => {
      for (const step of steps) await act(step);
      await settle();
      this.#judge(kind, how, person, said);
    });
  }

  /** Beside what was sent. Refused, it changes nothing. */
  async #playBeside(change: Change, when: string, rest: Step[]): Promise<void> {
    for (const person of OTHERS) {
      this.cases += 1;
      await tried(async () => {
        if (!(await act({ person, ...change.alone }))) return;
        for (const step of rest) await act(step);
        await settle();
        const how = `${when} ${person}: ${textOf(change)}`;
        this.#judge(change.word, how, person, rest.length > 0 ? 'ahead' : 'again');
      });
    }
  }

  /** What all others are compared with. */
  async playHonestly(): Promise<void> {
    const before = await tried(async () => {
      await settle();
      return worth();
    });
    await tried(async () => {
      for (const [at, step] of this.#steps.entries()) {
        if (!(await act(step))) throw new Error(`"${this.#name}" is no honest story: step ${at + 1} was refused.`);
        for (const [name, figure] of pay()) this.#paid.set(name, Math.max(figure, this.#paid.get(name) ?? 0));
      }
      await settle();
      // A coupon costs the shop something, and an order is asked for before its goods leave.
      const now = Math.min(before, worth());
      this.#honest = { worth: now, cost: before - now, money: moneyTaken(), told: told(), figures: figures() };
    });
  }

  async eachWord(): Promise<void> {
    for (const change of this.#changes) await this.#playBeside(change, 'ahead', this.#steps);
    await tried(async () => {
      for (const [at, step] of this.#steps.entries()) {
        for (const change of this.#changes.filter((each) => each.at === at)) {
          const steps = [change.into(step), ...this.#steps.slice(at + 1)];
          await this.#play(steps, change.word, `${step.person}: ${textOf(change)}`, step.person);
        }
        await act(step);
      }
      for (const change of this.#changes) await this.#playBeside(change, 'afterwards', []);
    });
  }

  /** What this story is about goes by the name of something else. */
  async otherNames(): Promise<void> {
    const text = JSON.stringify(this.#steps);
    const ids = new Set(Array.from(text.matchAll(/"\w*(?:id|_ref)":("[\w-]+")/g), ([, id = '']) => id));
    for (const id of ids) {
      for (const other of OTHER_RECORDS.filter((each) => !text.includes(`"${each}"`))) {
        const steps: Step[] = JSON.parse(text.replaceAll(id, JSON.stringify(other)));
        await this.#play(steps, `name ${id}`, `${id} is called ${other}`);
      }
    }
  }

  /** Each in place of what was sent, or by somebody else ahead of the story or after it. */
  async twoWords(pairs: number, seed: number): Promise<void> {
    const dice = createDice(seed);
    for (let count = 0; count < pairs; count++) {
      const two = [dice.pick(this.#changes), dice.pick(this.#changes)];
      const ahead: Step[] = [];
      const behind: Step[] = [];
      let story = this.#steps;
      const how = two.map((change) => {
        const beside = dice.pick([null, null, ahead, behind]);
        const person = dice.pick(OTHERS);
        if (beside) beside.push({ person, ...change.alone });
        else story = story.map((step, at) => (at === change.at ? change.into(step) : step));
        return beside ? `${beside === ahead ? 'ahead' : 'afterwards'} ${person}: ${textOf(change)}` : textOf(change);
      });
      const kind = two.map(({ word }) => word).sort();
      const isBeside = ahead.length + behind.length > 0;
      const said = isBeside ? 'ahead' : 'instead';
      await this.#play([...ahead, ...story, ...behind], kind.join(' and '), how.join(' and '), 'kwabena', said);
    }
  }
}

export interface Plan {
  /** Stories with this in their name. */
  story: string;
  /** Of each story, so many pairs of words. */
  pairs: number;
  /** Not each word by itself. */
  onlyPairs: boolean;
  seed: number;
}

export async function walkEachWord({ story, pairs, onlyPairs, seed }: Plan): Promise<Pick<Walk, 'cases' | 'findings'>> {
  for (const step of BEFORE()) await act(step);
  const told = Object.entries({ ...STORIES, ...OFFICE_STORIES }).filter(([name]) => name.includes(story));
  const walks = told.map(([name, tell]) => new Walk(name, tell()));
  for (const walk of walks) {
    await walk.playHonestly();
    if (!onlyPairs) {
      await walk.eachWord();
      await walk.otherNames();
    }
    await walk.twoWords(pairs, seed);
  }
  return { cases: sumBy(walks, ({ cases }) => cases), findings: walks.flatMap(({ findings }) => findings) };
}
