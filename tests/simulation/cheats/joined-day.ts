// One day on which several things happen: honest stories, and what somebody with a client of their own sends at random. Its
// steps come in another order, at another outlet, from a colleague, under another name or in other words, and between them
// things end, are renamed or come back.
import { DEMO_OUTLETS, demoCustomerId, demoMemberId, demoUnitId } from '../../../cloud/demo/business.ts';
import { operation, RICE } from '../../../cloud/testing/operations.ts';
import { changesOfStep } from './each-word.ts';
import { STORIES } from './honest-day.ts';
import { OFFICE_STORIES } from './honest-office.ts';
import { chancesOf, randomSteps } from './random-day.ts';
import { IN_CHARGE, type Step } from './shop.ts';
import { OTHER_RECORDS } from './words.ts';

/** A coupon costs the shop something. */
const { 'sold with a coupon': _, ...SALES } = STORIES;
export const TOLD = Object.values({ ...SALES, ...OFFICE_STORIES });

const store = `/stores/${DEMO_OUTLETS.adum.id}`;
const byManager = (...row: Parameters<typeof operation>): Step => ({ person: 'kwabena', rows: [operation(...row)] });

/** What others who run the shop do meanwhile. */
const MEANWHILE: (() => Step)[] = [
  () => byManager('products', { id: RICE }, 'delete'),
  () => byManager('products', { id: RICE, name: 'Rice', price_cents: 3200, base_uom_id: demoUnitId('Bag') }),
  () => byManager('products', { id: RICE, name: 'Rice, 1 kg' }, 'update'),
  () => byManager('customers', { id: demoCustomerId('akua') }, 'delete'),
  () => byManager('customers', { id: demoCustomerId('akua'), name: 'Akua', phone: '+233244812711' }),
  () => byManager('agent_visits', { id: 'yaw-visit' }, 'delete'),
  () => byManager('order_cancellations', { sale_id: 'sold', reason: 'Changed their mind' }),
  ...(['akosua', 'yaw', 'esi'] as const).flatMap((key) => {
    const member = `${store}/staff/${demoMemberId(key)}`;
    return [
      ['DELETE', member],
      ['POST', `${member}/restore`, {}],
      ['POST', `${member}/suspend`, {}],
      ['POST', `${member}/unsuspend`],
      ...['cashier', 'agent', 'storekeeper'].map((role) => ['PATCH', `${member}/role`, { role }]),
    ].map((call) => (): Step => ({ person: 'abena', call: call as Step['call'] }));
  }),
];

type Chances = ReturnType<typeof chancesOf>;

/** The same, but for one word. */
function reworded(step: Step, { pick }: Chances): Step {
  const changes = IN_CHARGE.includes(step.person) ? [] : changesOfStep(step);
  return changes.length > 0 ? pick(...changes).into(step) : step;
}

/** Where somebody works too, and the outlet of a business of her own. */
const ELSEWHERE = [DEMO_OUTLETS.tafo.id, '{stores}'];

/** What else bears an id, of which `{charges}` stands for that of the newest. */
const OTHERS = [
  ...OTHER_RECORDS,
  ...['charges', 'transfers', 'consignments', 'fulfillment_batches'].map((table) => `{${table}}`),
];

export const renamed = <T extends object>(said: T, from: string, to: string): T =>
  JSON.parse(JSON.stringify(said).replaceAll(`"${from}"`, `"${to}"`));

/** The same of more or fewer goods. */
function resized(step: Step, share: number): Step {
  const isAmount = (name: string) => /cents|quantity|credit|^cash$/i.test(name) && !/price/i.test(name);
  return JSON.parse(JSON.stringify(step), (name, value) =>
    typeof value === 'number' && isAmount(name) ? value * share : value,
  );
}

function elsewhere(step: Step, { pick }: Chances): Step {
  const at = pick(...ELSEWHERE);
  const there: Step = JSON.parse(JSON.stringify(step).replaceAll(DEMO_OUTLETS.adum.id, at));
  return { ...pick(step, there), person: at === '{stores}' ? 'akosua' : step.person, at };
}

const ofOneCustomer = (steps: Step[]): Step[] =>
  ['kofi', 'adwoa'].reduce((said, key) => renamed(said, demoCustomerId(key), demoCustomerId('akua')), steps);

/** A whole story, with other deeds in between. */
function woven(deeds: Step[], { pick }: Chances): Step[] {
  const story = pick(...TOLD)();
  for (const deed of deeds) story.splice(pick(...story.keys(), story.length), 0, deed);
  return ofOneCustomer(story);
}

export const idsIn = (steps: Step[]): string[] =>
  [...JSON.stringify(steps).matchAll(/"\w*(?:id|_ref)":"([\w -]+)"/g)].map(([, id = '']) => id);

/** Most steps as they are, and the others by somebody else, elsewhere, in other words, of `others` or twice. */
export function twisted(steps: Step[], chances: Chances, others: string[] = OTHERS): Step[] {
  const { pick, isSo } = chances;
  const ids = idsIn(steps);
  const said = isSo(0.5) ? renamed(steps, pick(...ids), pick(...ids, ...others)) : steps;
  return said.flatMap((step): Step[] => {
    if (isSo(0.7)) return [step];
    const other = pick<() => Step>(
      () => ({ ...step, person: pick('akosua', 'yaw', 'esi') }),
      () => elsewhere(step, chances),
      () => renamed(step, pick(...ids), pick(...ids, ...others)),
      () => reworded(step, chances),
      () => resized(step, pick(2, 0.4)),
    )();
    return pick([other], [other], [step, other], [other, step]);
  });
}

export function planDay(seed: number): Step[] {
  const chances = chancesOf(seed);
  const { pick, isSo } = chances;
  const steps = TOLD.flatMap((tell) => tell());
  // Of what a till sends together, some may never come.
  const parts = steps.flatMap((step) => [step, ...(step.rows ?? []).map((row) => ({ ...step, rows: [row] }))]);
  const sales = parts.filter(({ rows }) => rows?.[0]?.payload.transaction?.id === 'sold');
  const deeds = [pick(...sales), ...Array.from({ length: pick(2, 3, 4) }, () => pick(...parts))];
  const told = isSo(0.2)
    ? randomSteps(seed)
    : pick(
        () => deeds,
        () => ofOneCustomer(deeds),
        () => woven(deeds.slice(1), chances),
        () => woven([...randomSteps(seed), ...deeds.slice(2)], chances),
      )();
  const day = twisted(told, chances);
  for (const _ of [1, 2]) if (isSo(0.4)) day.splice(pick(...day.keys()), 0, pick(...MEANWHILE)());
  if (isSo(0.3)) day.push(...day.splice(pick(...day.keys()), 1));
  return day.map((step) => (isSo(0.1) ? { ...step, isLater: true } : step));
}
