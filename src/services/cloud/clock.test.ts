// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { MINUTE_MS, SECOND_MS } from '#lib/time.ts';

const start = Date.parse('2026-03-02T08:00:00Z');
/**
 * `passedMs` is the time that really went by and `aheadMs` the error of the clock.
 * `performance.now` gives the first alone, so only a setting moves the difference that clock.ts
 * watches.
 */
let passedMs = 0;
let aheadMs = 0;

/** A page of this device, with memory of its own. */
async function openPage({ isHidden = false } = {}) {
  // Fresh modules give each page its own variables, while localStorage stays common to them. The
  // clock must be replaced after this, in the copy of time.ts that the page will import.
  vi.resetModules();
  vi.spyOn(document, 'visibilityState', 'get').mockReturnValue(isHidden ? 'hidden' : 'visible');
  (await import('#lib/time.ts')).setClock(() => start + passedMs + aheadMs);
  const page = await import('./clock.ts');
  // The first look only notes where the clock stands. Without it the first setting would pass
  // unseen.
  page.clockSetMs();
  return page;
}

function set(minutes: number) {
  passedMs += SECOND_MS;
  aheadMs += minutes * MINUTE_MS;
}

beforeEach(() => {
  localStorage.clear();
  [passedMs, aheadMs] = [0, 0];
  vi.spyOn(performance, 'now').mockImplementation(() => passedMs);
});

afterEach(() => void vi.restoreAllMocks());

test.each([
  [-2, -3],
  [12, 3],
  [12, -3],
])('two tabs see a clock being set by %i and by %i minutes, and count each once', async (first, second) => {
  const [inSight, hidden] = [await openPage(), await openPage({ isHidden: true })];
  const looks = (...tabs: (typeof hidden)[]) => tabs.map((tab) => tab.clockSetMs() / MINUTE_MS);
  set(first);
  // A hidden page takes a jump forward for a sleep, so the page in sight has to count it.
  looks(hidden, inSight);
  set(second);
  expect(looks(inSight, hidden, inSight)).toEqual(Array(3).fill(first + second));
  set(first);
  expect(looks(inSight)).toEqual([first + second + first]);
  set(second);
  expect(looks(hidden, inSight, hidden).at(-1)).toBe(2 * (first + second));
});

test.each([true, false])(
  'the cloud answers a page that has measured its clock (%s), while that is put right',
  async (isMeasured) => {
    const page = await openPage();
    set(7);
    const cloudTime = () => new Date(start + passedMs).toISOString();
    if (isMeasured) page.noteCloudTime(cloudTime(), page.questionNow());
    const asked = page.questionNow();
    set(-7);
    // The question carries a time 7 minutes ahead. Moved back by those 7 minutes, it lies a second
    // before the answer, which gives 0.
    page.noteCloudTime(cloudTime(), asked);
    expect(page.clockAheadMs()).toBe(0);
  },
);
