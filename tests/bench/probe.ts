// The stopwatch inside the page. It is put there from outside, before the page's own scripts, and only looks on.
import type { WorkerAnswer, WorkerCall } from '#db/driver/worker-messages.ts';

export interface Statement {
  /** The SQL, or "begin", "commit"… */
  text: string;
  sentAt: number;
  answeredAt?: number;
}

export interface Probe {
  statements: Statement[];
  /** When each kind of event last happened. */
  events: Record<string, number>;
  /** When the frame was drawn in which each landmark first stood. */
  landmarks: Record<string, number>;
  /** Notes in `changedAt` when the next change of this element's text has been drawn. With `comesBack`, its going is none. */
  watch(selector: string, comesBack?: boolean): void;
  changedAt?: number;
  /** From now on notes in `drawnAt` when the last change of anything on the page has been drawn. */
  follow(): void;
  drawnAt: number;
}

declare global {
  var probe: Probe;
}

export const LANDMARKS = {
  signIn: 'input[type=tel]:enabled',
  register: 'input[type=search][aria-label="Search products"]',
  firstGoods: '[aria-label=Products] article',
  allGoods: 'body:has([aria-label=Products] article):not(:has([role=progressbar]))',
};

export type Landmark = keyof typeof LANDMARKS;

/** Travels to the page as text, so it can use nothing outside itself. */
export function installProbe(landmarks: Record<string, string>): void {
  /** The first task after the frame: what the page puts off until then holds up nobody. */
  const drawn = () =>
    new Promise<number>((resolve) => {
      const note = () => resolve(performance.now());
      requestAnimationFrame(() => void scheduler.postTask(note, { priority: 'user-blocking' }));
    });

  const anyChange = { subtree: true, childList: true, characterData: true, attributes: true };

  const whenDrawn = (holds: () => unknown) =>
    new Promise<number>((resolve) => {
      const observer = new MutationObserver(() => {
        if (!holds()) return;
        observer.disconnect();
        resolve(drawn());
      });
      observer.observe(document, anyChange);
    });

  const textOf = (selector: string) => document.querySelector(selector)?.textContent;
  globalThis.probe = {
    statements: [],
    events: {},
    landmarks: {},
    watch(selector, comesBack) {
      const before = textOf(selector);
      probe.changedAt = undefined;
      const hasChanged = () => textOf(selector) !== before && !(comesBack && textOf(selector) === undefined);
      void whenDrawn(hasChanged).then((changedAt) => Object.assign(probe, { changedAt }));
    },
    drawnAt: 0,
    follow() {
      const note = () => void drawn().then((drawnAt) => Object.assign(probe, { drawnAt }));
      new MutationObserver(note).observe(document, anyChange);
    },
  };

  for (const [name, selector] of Object.entries(landmarks)) {
    void whenDrawn(() => document.querySelector(selector)).then((at) => Object.assign(probe.landmarks, { [name]: at }));
  }
  for (const type of ['keydown', 'input', 'click', 'online', 'popstate']) {
    addEventListener(type, (event) => Object.assign(probe.events, { [type]: event.timeStamp }), { capture: true });
  }
  performance.setResourceTimingBufferSize(10_000);

  globalThis.Worker = class extends Worker {
    #open = new Map<number, Statement[]>();

    constructor(...args: ConstructorParameters<typeof Worker>) {
      super(...args);
      this.addEventListener('message', ({ data }: MessageEvent<WorkerAnswer>) => {
        for (const statement of this.#open.get(data.id) ?? []) statement.answeredAt = performance.now();
        this.#open.delete(data.id);
      });
    }

    override postMessage(call: WorkerCall | object, options?: object): void {
      super.postMessage(call, options);
      if (!('command' in call)) return;
      const { id, command } = call;
      const steps = command.op === 'transaction' ? [{ op: 'begin' }, ...command.steps, { op: 'commit' }] : [command];
      const sentAt = performance.now();
      const statements = steps.map((step) => ({ text: 'sql' in step ? step.sql : step.op, sentAt }));
      this.#open.set(id, statements);
      probe.statements.push(...statements);
    }
  };
}
