// A rep's day on the road: duty days, visits, and sales from the van. Owners and managers play the rep.
import { seededUuid } from '#lib/seeded-ids.ts';
import { sumBy } from '#lib/values.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import type { Cloud } from '../../../cloud/core/cloud.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE } from '../../../cloud/demo/business.ts';
import { createVanInventory, type Location } from '../../../cloud/stock/locations.ts';
import { moveStock } from '../../../cloud/stock/movements.ts';
import { GOODS, newId, PRODUCTS, pickCustomer, STAFF, short } from '../picks.ts';
import type { Deed, Plan, Room } from '../room.ts';
import type { Till } from '../till.ts';

const HERE = { latitude: 6.7, longitude: -1.62 };
/**
 * This is both what load moves per product and what the cloud happening books, so the two stay
 * equal. The first load, in prepare, is not booked: audit relies on finding it in the opening
 * figures.
 */
const LOAD = 200;

/**
 * The plans and the cloud loading write here, and audit reads it. One book holds the entries of
 * several stores, which is why they carry a storeId or a till that has one.
 */
class RoadBook {
  /**
   * A visit's id is not known when it is planned, so begun visits are only counted, by store.
   */
  readonly begun: { storeId: string }[] = [];
  /** By id: two devices of one rep may both discard a visit. */
  readonly discarded = new Map<string, Till>();
  /**
   * The key is the location's id, a space and the product's id, exactly as the `van` view builds
   * it. Change one and audit finds no stock for the other.
   */
  readonly vanMoves: { storeId: string; key: string; quantity: number }[] = [];
  readonly sales: { storeId: string; saleId: string; visitId: string; cents: number }[] = [];
  readonly activities: { storeId: string; visitId: string; mark: string }[] = [];
}

type Rep = Pick<Till, 'storeId' | 'userId'>;

/**
 * The id follows from store and user alone, so prepare, a van sale and the cloud loading arrive at
 * the same van without passing its id around.
 */
const vanIdOf = ({ storeId, userId }: Rep) => seededUuid(`van:${storeId}:${userId}`);

const repAt = ({ storeId, userId }: Till) => ({ storeId, agentUserId: userId, coords: HERE });

const isOnTheRoad = ({ userId }: Rep) => userId !== DEMO_PEOPLE.akosua.id;

/**
 * `notes` has to be unique, as beginVisit makes it with a new id, because the proof recognises the
 * visit by nothing else.
 */
export function visitTo(till: Till, customerId: string, notes: string): Deed {
  const { page, storeId, userId } = till;
  return {
    told: `begins visit ${short(notes)} at ${short(customerId)}`,
    async act() {
      // A visit needs an open duty day, so one is started first if the device knows of none. A day
      // that is already open is kept, since starting another can be refused.
      if (!(await page.findOpenDutySession(storeId, userId))) await page.startDutySession(repAt(till));
      await page.beginVisit({ ...repAt(till), customerId, notes });
    },
    proof: ['SELECT 1 FROM agent_visits WHERE notes = ?', notes],
    book: (books) => books.section(RoadBook).begun.push({ storeId }),
  };
}

const beginVisit: Plan = async (till, dice) =>
  isOnTheRoad(till) ? visitTo(till, (await pickCustomer(till, dice)).id, newId(dice)) : null;

type Visit = NonNullable<Awaited<ReturnType<Till['page']['getActiveVisit']>>>;

/** Something done at the open visit. A rep who is at none begins one. */
const atVisit =
  (plan: (visit: Visit, ...rest: Parameters<Plan>) => Awaited<ReturnType<Plan>> | ReturnType<Plan>): Plan =>
  async (till, dice, books) => {
    // Somebody who is not on the road gives false here and falls through to beginVisit, which
    // answers null for them. The visit is looked up while planning, so the deed keeps this visit's
    // id even if the visit ends before it runs.
    const visit = isOnTheRoad(till) && (await till.page.getActiveVisit(till.storeId, till.userId));
    return visit ? plan(visit, till, dice, books) : beginVisit(till, dice, books);
  };

const sellFromVan = atVisit(async (visit, till, dice) => {
  const { page, storeId, userId } = till;
  // The sale names this location as its source, and the booked move uses it too, so the goods are
  // expected to leave the van and not the shop floor.
  const vanId = vanIdOf(till);
  const [saleId, { productId, priceCents }, quantity] = [newId(dice), dice.pick(GOODS), dice.between(1, 5)];
  // Three at 250 make 750, which is then the subtotal, the total, the line's subtotal and the
  // amount paid, as there is no tax.
  const cents = quantity * priceCents;
  const metadata = {
    store_id: storeId,
    cashier_id: userId,
    visit_id: visit.id,
    fulfillmentSourceLocationId: vanId,
    subtotal_cents: cents,
    tax_cents: 0,
    total_cents: cents,
    cartItems: [{ product_id: productId, quantity, unit_price_cents: priceCents, subtotal_cents: cents, tax_cents: 0 }],
  };
  return {
    told: `sells ${short(saleId)} from the van: ${quantity} × ${short(productId)}`,
    async act() {
      const request = { saleId, method: 'cash', amount: cents, currency: 'GHS', metadata };
      const result = await page.paymentService.processPayment(loosePayment(request));
      // A refusal can come back as a result instead of an exception. Thrown here, it fails the
      // deed like any other error and its message can be held against fairRefusals.
      if (!result.success) throw new Error(result.message);
    },
    proof: ['SELECT 1 FROM transactions WHERE id = ?', saleId],
    book(books) {
      // The sale is entered in the general books as well as in the RoadBook, whose entries serve
      // only this room's audit.
      books.otherSales.set(saleId, storeId);
      books.section(RoadBook).sales.push({ storeId, saleId, visitId: visit.id, cents });
      books.section(RoadBook).vanMoves.push({ storeId, key: `${vanId} ${productId}`, quantity: -quantity });
    },
  };
});

const noteFeedback = atVisit((visit, till, dice) => {
  // The mark travels as the activity's notes, so the proof can find it on the device and audit can
  // count it at closing.
  const mark = newId(dice);
  const activity = { visitId: visit.id, activityType: 'feedback', payload: { outcome: 'other', notes: mark } } as const;
  return {
    told: `notes feedback ${short(mark)}`,
    act: () => till.page.recordVisitActivity({ ...repAt(till), ...activity }),
    proof: [`SELECT 1 FROM agent_visit_activities WHERE payload ->> 'notes' = ?`, mark],
    book: (books) => books.section(RoadBook).activities.push({ storeId: till.storeId, visitId: visit.id, mark }),
  };
});

/**
 * The proof holds whatever the outcome, and nothing is booked: audit counts visits without looking
 * at whether they have ended.
 */
const endVisit = atVisit(({ id }, till) => ({
  told: `ends visit ${short(id)}`,
  act: () => till.page.endVisit({ ...repAt(till), visitId: id }),
  proof: ['SELECT 1'],
  book() {},
}));

/**
 * The proof is turned round: it gives a row only once the visit is gone from the device.
 */
const discardVisit = atVisit(({ id }, till) => ({
  told: `discards visit ${short(id)}`,
  act: () => till.page.discardBlankVisit({ ...repAt(till), visitId: id }),
  proof: ['SELECT 1 WHERE NOT EXISTS (SELECT 1 FROM agent_visits WHERE id = ?)', id],
  book: (books) => books.section(RoadBook).discarded.set(id, till),
}));

const endDay: Plan = async (till) => {
  // With no open day the result is passed on as it is, and there is no plan.
  const day = await till.page.findOpenDutySession(till.storeId, till.userId);
  return (
    day && {
      told: `ends the day ${short(day.id)}`,
      act: () => till.page.checkoutDutySession({ ...repAt(till), sessionId: day.id }),
      proof: ['SELECT 1'],
      book() {},
    }
  );
};

const lookIntoVan: Plan = async ({ page, storeId }) => ({
  told: 'looks into the van',
  // As on the screen, a failed refresh leaves the device's copy.
  act: () => page.fetchMyAgentBag(storeId).catch(() => null),
  proof: ['SELECT 1'],
  book() {},
});

/**
 * Both callers wrap this in cloud.write, so the movements for the whole range of products belong
 * to one write.
 */
function load(cloud: Cloud, van: Location): void {
  for (const product_id of PRODUCTS)
    moveStock(cloud, van, { product_id, quantity_change: LOAD, adjustment_type: 'received' });
}

export const field: Room = {
  prepare({ cloud: { cloud } }, setups) {
    const reps = setups.flatMap(({ outlet }) => STAFF[outlet].map((person) => ({ outlet, person })));
    for (const { person, outlet } of reps) {
      const rep = { storeId: DEMO_OUTLETS[outlet].id, userId: DEMO_PEOPLE[person].id };
      const [id, store] = [vanIdOf(rep), cloud.db.get('stores', rep.storeId)];
      const hasVan = cloud.db.find('inventory_locations', { store_id: rep.storeId, assigned_user_id: rep.userId });
      // A rep who has a van already is passed over, which keeps a van from being created or loaded
      // a second time.
      if (!store || !isOnTheRoad(rep) || hasVan) continue;
      cloud.write(() => load(cloud, createVanInventory(cloud, store, { id, assigned_user_id: rep.userId })));
    }
  },
  deeds: {
    'begin visit': beginVisit,
    'van sale': sellFromVan,
    'visit feedback': noteFeedback,
    'end visit': endVisit,
    'discard visit': discardVisit,
    'end day': endDay,
    'van refresh': lookIntoVan,
  },
  happenings: {
    'van loaded in the cloud'({ time, books, cloud: { cloud } }, till) {
      // Somebody who stays in the shop is given no van by prepare, so the lookup can come back
      // empty and nothing is loaded or booked.
      const van = cloud.db.get('inventory_locations', vanIdOf(till));
      if (!van) return;
      time.note('cloud', `loads the van of ${till.name}`);
      cloud.write(() => load(cloud, van));
      const moves = PRODUCTS.map((id) => ({ storeId: till.storeId, key: `${van.id} ${id}`, quantity: LOAD }));
      books.section(RoadBook).vanMoves.push(...moves);
    },
  },
  fairRefusals:
    /already have an (active visit|open duty)|Start day to record|Visit not found|has work on it|visit has already ended|on an active visit/,
  views: {
    visit: `SELECT id AS key, agent_user_id, customer_id, status, started_at, ended_at, notes
      FROM agent_visits WHERE store_id = ?1 AND deleted_at IS NULL`,
    'duty day': `SELECT id AS key, agent_user_id, status, checkin_at, checkout_at, checkout_kind
      FROM agent_duty_sessions WHERE store_id = ?1 AND deleted_at IS NULL`,
    activity: `SELECT id AS key, visit_id, payload ->> 'notes' AS mark FROM agent_visit_activities WHERE store_id = ?1`,
    'van sale': `SELECT id AS key, visit_id, total_cents FROM sales WHERE store_id = ?1 AND visit_id IS NOT NULL`,
    van: `SELECT location_id || ' ' || product_id AS key, quantity_base AS quantity FROM inventory_balances b
      JOIN inventory_locations l ON l.id = b.location_id AND l.location_type = 'agent_bag' AND l.store_id = ?1`,
  },
  audit({ storeId, books, opening, closing, compare }) {
    const road = books.section(RoadBook);
    // The books cover several stores, but a reckoning concerns one, so entries are narrowed to it
    // before they are counted or compared.
    const here = <T extends { storeId: string }>(entries: Iterable<T>) =>
      [...entries].filter((entry) => entry.storeId === storeId);

    // A device that had not heard of another's work there took the visit for blank. The cloud may know better.
    const worked = new Set([...road.sales, ...road.activities].map((work) => work.visitId));
    // A blank visit that was begun and discarded before it went up leaves no trace in a backup.
    const mayStay = (id: string, till: Till) => worked.has(id) || till.wasPutBack;
    // A discard is left out only if its visit may stay and does still stand. One that had no such
    // excuse counts as gone even if it stands, so the numbers then disagree.
    const gone = [...road.discarded].filter(([id, till]) => !mayStay(id, till) || !closing('visit').has(id));
    // Discards of other stores pass the filter above, since their ids are not in this store's
    // closing view, and are dropped here by their till. With 3 begun and 2 discarded, one of which
    // may stay and does, 2 are left; 4 at opening then make 6.
    const left = here(road.begun).length - here(gone.map(([, till]) => till)).length;
    compare('a number of visits of', closing('visit').size, opening('visit').size + left);
    // Moves are summed by van and product: 200 at opening, 200 loaded and 3 sold must close at
    // 397. A product without any booked move is not compared.
    for (const [key, moves] of Map.groupBy(here(road.vanMoves), (move) => move.key)) {
      compare(
        `the van stock of ${key} at`,
        closing('van').get(key)?.quantity,
        Number(opening('van').get(key)?.quantity) + sumBy(moves, (move) => move.quantity),
      );
    }
    for (const { saleId, visitId, cents } of here(road.sales)) {
      // A sale that did not arrive gives undefined for both values, so it shows up as a difference
      // and not as a crash.
      const sale = closing('van sale').get(saleId);
      compare(`the visit and total of ${saleId} as`, [sale?.visit_id, sale?.total_cents], [visitId, cents]);
    }
    const marks = [...closing('activity').values()].map((row) => row.mark);
    for (const { mark } of here(road.activities)) {
      // Counting, rather than looking the mark up, catches feedback that arrived twice as well as
      // feedback that was lost.
      compare(`feedback ${mark} so often:`, marks.filter((each) => each === mark).length, 1);
    }
  },
};
