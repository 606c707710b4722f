// The cloud's backup. It can be put back for as long as nothing was done since that no till could send again.
import { nowMs } from '#lib/time.ts';
import type { RunningCloud } from '../../cloud/server.ts';
import { backUp } from '../../cloud/testing/backup.ts';

/** What tills send by themselves, and what only tells them something. */
const SENT_AGAIN = /\/(sync|auth|logs)\/|\/bootstrap/;

export class Backup {
  #putBack: (() => void) | null = null;
  #isSentAgain = false;
  putBackAt = -Infinity;
  readonly #running: RunningCloud;

  constructor(running: RunningCloud) {
    this.#running = running;
    running.cloud.committed.subscribe(({ changes }) => {
      if (changes.length > 0 && !this.#isSentAgain) this.#putBack = null;
    });
  }

  /** The cloud itself does that again once the tills have sent what it follows from. */
  async follow<T>(work: () => T | Promise<T>): Promise<T> {
    this.#isSentAgain = true;
    try {
      return await work();
    } finally {
      this.#isSentAgain = false;
    }
  }

  fetch = (request: Request): Promise<Response> => {
    const send = () => Promise.resolve(this.#running.fetch(request));
    return SENT_AGAIN.test(new URL(request.url).pathname) ? this.follow(send) : send();
  };

  make(): void {
    this.#putBack = backUp(this.#running.cloud);
  }

  drop(): void {
    this.#putBack = null;
  }

  /** False where there is none. */
  putBack(): boolean {
    const putBack = this.#putBack;
    putBack?.();
    if (putBack) this.putBackAt = nowMs();
    this.drop();
    return putBack !== null;
  }
}
