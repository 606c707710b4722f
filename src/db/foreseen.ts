// A transaction waits for each answer, and the answers wait while the page draws. What it will ask can be asked ahead: then
// it goes to the database as a whole, which asks again as it goes along. If anything is answered otherwise by then, nothing
// is saved, and the work is done anew step by step.
import { sharedDb } from './connection.ts';
import type { Question, Statement, TransactionStep } from './driver/protocol.ts';
import { type Committed, createHandle, openHandle, type Send } from './handle.ts';
import type { LocalDb, RunResult } from './types.ts';

/** By question, both as JSON. */
export type Answers = ReadonlyMap<string, string>;

const isQuestion = (statement: Statement): statement is Question => statement.op === 'first' || statement.op === 'all';

const keyOf = ({ op, sql, params }: Question) => JSON.stringify([op, sql, params]);

/** Notes what `ask` reads with its `db`. */
export async function askAhead(ask: (db: LocalDb) => Promise<unknown>): Promise<Answers> {
  const answers = new Map<string, string>();
  const db = createHandle(async (statement) => {
    if (!isQuestion(statement)) throw new Error('Ahead of a transaction nothing is written');
    const answer = await sharedDb[statement.op](statement.sql, statement.params);
    answers.set(keyOf(statement), JSON.stringify(answer));
    return answer;
  });
  await ask(db);
  return answers;
}

/** Null, with nothing saved, when `work` went otherwise than was foreseen. */
export async function transactAsForeseen<T>(
  send: Send,
  label: string,
  work: (db: LocalDb) => Promise<T>,
  answers: Answers,
): Promise<Committed<T> | null> {
  const steps: TransactionStep[] = [];
  const surprise = Promise.withResolvers<null>();
  const unknownYet: RunResult = {
    get changes(): never {
      surprise.resolve(null);
      throw new Error('How many rows have changed is not known yet');
    },
  };

  const { db, callbacks, end } = openHandle(label, async (statement) => {
    const expected = isQuestion(statement) && answers.get(keyOf(statement));
    if (isQuestion(statement) && expected) {
      steps.push({ ...statement, expected });
      return JSON.parse(expected);
    }
    if (statement.op === 'exec' || statement.op === 'run' || statement.op === 'runMany') {
      steps.push(statement);
      return unknownYet;
    }
    surprise.resolve(null);
    // Work that is given up hears no more, and so does nothing else.
    return new Promise(() => {});
  });

  const done = work(db).then(
    (result) => ({ result }),
    () => null,
  );
  const outcome = await Promise.race([surprise.promise, done]);
  if (!outcome) return null;
  end();
  Object.freeze(callbacks);
  const written = (await send({ op: 'transaction', steps })) as string[] | false;
  return written ? { ...outcome, written, callbacks } : null;
}
