// Time, in the simulation's hands: the same seed gives the same day, statement for statement.
import { setImmediate } from 'node:timers/promises';

const OPENING_TIME = Date.parse('2026-03-02T08:00:00Z');

export interface Appointment {
  at: number;
  run: (() => unknown) | null;
}

/** Everything that takes time is an appointment here: timers, database statements, both ways of a request. */
export class Timeline {
  now = OPENING_TIME;
  readonly log: string[] = [];
  /** The next one last. */
  readonly #appointments: Appointment[] = [];

  note(who: string, what: string): void {
    this.log.push(`${new Date(this.now).toISOString().slice(11, 23)} ${who} ${what}`);
  }

  after(ms: number, run: () => unknown): Appointment {
    const appointment = { at: this.now + Math.max(0, ms), run };
    this.#appointments.splice(this.#appointments.findLastIndex(({ at }) => at > appointment.at) + 1, 0, appointment);
    return appointment;
  }

  async #runUntil(isOver: () => boolean): Promise<void> {
    // Each turn of the event loop lets the pages run until all of them wait for an appointment again.
    for (await setImmediate(); !isOver(); await setImmediate()) {
      const next = this.#appointments.pop();
      if (!next) return;
      this.now = next.at;
      await next.run?.();
    }
  }

  async pass(ms: number): Promise<void> {
    let isOver = false;
    this.after(ms, () => {
      isOver = true;
    });
    await this.#runUntil(() => isOver);
  }

  /** Lets time run until the work has ended. */
  async finish<T>(work: Promise<T>): Promise<T> {
    let isOver = false;
    void Promise.allSettled([work]).then(() => {
      isOver = true;
    });
    const limit = this.now + 3_600_000;
    await this.#runUntil(() => isOver || this.now > limit);
    if (!isOver) throw new Error('Some work on a till never ended');
    return work;
  }
}
