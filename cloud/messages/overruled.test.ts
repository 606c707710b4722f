/*
 * Signs two people in to a test cloud, lets them save or remove the same record one after the
 * other, and reads from the inbox what the earlier one is told. Each form sends its new values
 * together with `loaded`, what it held when it was opened, and the outcome depends on how that
 * differs from what is stored by then. Two tables hold the plain cases as functions, because a
 * record and its path exist only once a test runs, and one parametrised test goes through each
 * table. The remaining tests follow longer sequences, where plans are merged entry by entry or
 * where the loss lies in something other than the removed row itself.
 */
import { expect, test } from 'vitest';
import type { JsonRecord } from '#lib/values.ts';
import {
  DEMO_BUSINESS,
  DEMO_OUTLETS,
  DEMO_PEOPLE,
  demoCustomerId,
  demoMemberId,
  type TestTill,
  useTestCloud,
} from '#tests/cloud.ts';
import { operation, RICE } from '../testing/operations.ts';

const cloud = useTestCloud();
const store_id = DEMO_OUTLETS.adum.id;
const STORE = `/stores/${store_id}`;
const YAW = DEMO_PEOPLE.yaw.id;

/**
 * Keeps only the bodies of messages about overruled changes, in the order of the answer, so that
 * other messages in the same inbox cannot upset the exact comparisons below.
 */
const inboxOf = async (till: TestTill): Promise<string[]> =>
  (await till.succeed('GET', `/messages/inbox?storeId=${store_id}`)).messages.flatMap(({ type, body }: any) =>
    type === 'overruled_change' ? [body] : [],
  );

/**
 * The merchant id is read from the stored outlet on each call, which is why this is a function and
 * not a constant like the outlet's path.
 */
const business = async () => `/merchants/${(await cloud.row('stores', store_id)).merchant_id}`;

/** A new record's own path. */
const made = async (owner: TestTill, list: string, record: object) => {
  const answer = await owner.succeed('POST', list, record);
  // The routes answer with the new record under `data`, under `pack`, or bare, and the first of
  // these that is present gives the id.
  return `${list}/${(answer.data ?? answer.pack ?? answer).id}`;
};

/** Managers change the settings only if they are told to. */
async function letManage(owner: TestTill, path: string): Promise<string> {
  const roles: any[] = (await owner.succeed('GET', `${await business()}/roles`)).roles;
  // The ids of roles are known only to the running cloud, so the role is found by its key and
  // handed on in a new pack.
  const role_ids = roles.filter(({ role_key }) => role_key === 'settings_editor').map(({ id }) => id);
  const { pack } = await owner.succeed('POST', `${await business()}/role-packs`, { name: 'Settings', role_ids });
  const job = { role: 'manager', pack_ids: [pack.id] };
  // Kwabena is signed in already when this runs, so the cases that use it also need the new rights
  // to hold for a session that is open. The path comes back unchanged, so that a case can wrap its
  // own path in this call.
  await owner.succeed('PATCH', `${STORE}/staff/${demoMemberId('kwabena')}/role`, job);
  return path;
}

/**
 * A price in a grid is addressed by product and unit together, so both go into each change.
 */
const riceUnit = async () => ({ product_id: RICE, uom_id: (await cloud.row('products', RICE)).base_uom_id });

const WEEKDAY = { agent_user_id: YAW, weekday: 7 };
const MONTH = { month: '2099-01' };
/**
 * Builds the same shape for what is saved and for what was loaded, so that the two differ in the
 * planned time alone.
 */
const stopsAt = (planned_time: unknown) => ({ stops: [{ customer_id: demoCustomerId('kofi'), planned_time }] });
const focusOn = (target_value: unknown) => ({ products: [{ product_id: RICE, metric_type: 'revenue', target_value }] });

/** What a form holds when it is opened, what two people make of it, and what the first of them reads then. */
type Case = [
  name: string,
  values: [opened: unknown, first: unknown, second: unknown],
  told: RegExp,
  call: (owner: TestTill) => Promise<[method: string, path: string, body: (value: any, opened: any) => object]>,
];

/**
 * Makes the call of a case whose form is one flat object. The path is awaited first, as it may
 * create the record. For the partner, the first save becomes `{ notes: 'Gate 4', loaded: { notes:
 * 'Old' } }`, and the second has “Gate 5” with the same `loaded`.
 */
const field =
  (name: string, path: (owner: TestTill) => Promise<string>, method = 'PATCH', more: JsonRecord = {}): Case[3] =>
  async (owner) => [
    method,
    await path(owner),
    (value, opened) => ({ ...more, [name]: value, loaded: { [name]: opened } }),
  ];

/**
 * The first of the three values has to be what the record holds once its call has run, because
 * both people send it as `loaded`. Amounts are sent in cents and told as money, so 850 has to be
 * read as 8.50.
 */
const FORMS: Case[] = [
  [
    'a partner',
    ['Old', 'Gate 4', 'Gate 5'],
    /notes to “Gate 4”.* set it to “Gate 5”/,
    field('notes', (owner) => made(owner, `${STORE}/partners`, { name: 'Hotels', kind: 'hotel', notes: 'Old' })),
  ],
  [
    'a price book',
    ['Term', 'Spring', 'Summer'],
    /name to “Spring”.*“Summer”/,
    field('name', (owner) => made(owner, `${STORE}/price-books`, { name: 'Term' })),
  ],
  [
    'a price of a book',
    [null, 850, 870],
    /price to .*8\.50.*8\.70/,
    async (owner) => {
      // A book that was just made has no price for the product yet, hence the null that both
      // people have opened.
      const [path, unit] = [await made(owner, `${STORE}/price-books`, { name: 'Term' }), await riceUnit()];
      return [
        'PATCH',
        `${path}/grid`,
        (sell_price_cents, opened) => ({
          changes: [{ ...unit, sell_price_cents, loaded: { sell_price_cents: opened } }],
        }),
      ];
    },
  ],
  [
    'a price of the catalog',
    [1000, 850, 870],
    /price to .*8\.50.*8\.70/,
    async () => {
      const unit = await riceUnit();
      return [
        'PATCH',
        `${await business()}/price-grid`,
        (sell_price_cents, opened) => ({
          changes: [{ ...unit, sell_price_cents, loaded: { sell_price_cents: opened } }],
        }),
      ];
    },
  ],
  [
    "an outlet's own price",
    [null, 850, 870],
    /price to .*8\.50.*8\.70/,
    async () => [
      'PUT',
      `${await business()}/products/${RICE}/listings`,
      (price_cents, opened) => [
        { store_id, is_active: true, price_cents, loaded: { is_active: true, price_cents: opened } },
      ],
    ],
  ],
  [
    "an outlet's own price of a unit",
    [null, 850, 870],
    /price to .*8\.50.*8\.70/,
    async () => {
      // The product and the outlet stand in the path here, so an entry is known by its unit alone.
      const { uom_id } = await riceUnit();
      return [
        'PUT',
        `${await business()}/products/${RICE}/sell-options/${store_id}`,
        (sell_price_cents, opened) => [{ uom_id, sell_price_cents, loaded: { sell_price_cents: opened } }],
      ];
    },
  ],
  [
    'a supplier',
    [null, 'Adum', 'Kejetia'],
    /address to “Adum”.*“Kejetia”/,
    field('address', async (owner) => made(owner, `${await business()}/suppliers`, { name: 'Volta Foods' })),
  ],
  [
    'a catalog',
    ['Spare', 'Wholesale', 'Retail'],
    /name to “Wholesale”.*“Retail”/,
    field('name', async (owner) => made(owner, `${await business()}/catalogs`, { name: 'Spare' })),
  ],
  [
    'a role pack',
    ['Spare', 'Counting', 'Prices'],
    /name to “Counting”.*“Prices”/,
    field('name', async (owner) => {
      const { roles } = await owner.succeed('GET', `${await business()}/roles`);
      // Which role goes into the pack does not matter, since only the pack's name is changed and
      // compared.
      const role = roles.find(({ role_kind }: any) => role_kind === 'micro');
      return made(owner, `${await business()}/role-packs`, { name: 'Spare', role_ids: [role.id] });
    }),
  ],
  [
    'a job',
    ['cashier', 'storekeeper', 'manager'],
    /job to “Store.*”.*“Manager”/,
    field('role', async () => `${STORE}/staff/${demoMemberId('akosua')}/role`),
  ],
  [
    'the business',
    [DEMO_BUSINESS.name, 'Asafo Ltd', 'Adum Ltd'],
    /name to “Asafo Ltd”.*“Adum Ltd”/,
    field('name', async (owner) => letManage(owner, await business())),
  ],
  [
    'the outlet',
    [null, 'a@shop.gh', 'b@shop.gh'],
    /email to “a@shop.gh”.*“b@shop.gh”/,
    field('email', (owner) => letManage(owner, `${STORE}/profile`), 'PUT'),
  ],
  [
    'a rule of the outlet',
    [null, 10, 20],
    /largest discount in percent to 10.*20/,
    field('max_product_discount_percent', (owner) => letManage(owner, `${STORE}/product-discount-policy`), 'PUT'),
  ],
  [
    "an institution's minimum order",
    [0, 5000, 7000],
    /minimum order to .*50\.00.*70\.00/,
    field(
      'minimum_order_cents',
      async (owner) => `${await made(owner, '/institutions', { name: 'KNUST' })}/minimum-order`,
    ),
  ],
  [
    "a customer's Sales Rep",
    [null, YAW, DEMO_PEOPLE.akosua.id],
    /Sales Rep to Yaw Darko.* set it to Akosua Mensah/,
    async () => [
      'POST',
      `${STORE}/customers/${demoCustomerId('akua')}/transfer`,
      (to_owner_id, primary_owner_id) => ({ to_owner_id, loaded: { primary_owner_id } }),
    ],
  ],
  [
    "a rep's goal",
    [null, 80, 90],
    /visits goal to 80.*90/,
    async () => [
      'PUT',
      `${STORE}/field-plan/targets`,
      (visits, opened) => {
        // No goal is an absent entry and not an entry with null: the first save sends Yaw with 80
        // visits and an empty list as `loaded`.
        const goals = (value: unknown) => ({
          default: null,
          agents: value === null ? [] : [{ agent_user_id: YAW, visits: value }],
        });
        return { ...MONTH, ...goals(visits), loaded: goals(opened) };
      },
    ],
  ],
  [
    'a stop of a round',
    [null, '08:30', '09:00'],
    /planned time to “08:30”.*“09:00”/,
    async () => [
      'PUT',
      `${STORE}/field-plan/routes`,
      (time, opened) => ({ ...WEEKDAY, ...stopsAt(time), loaded: opened ? stopsAt(opened) : { stops: [] } }),
    ],
  ],
  [
    'a focus product',
    [null, 50_000, 70_000],
    /target to .*500.*700/,
    async () => [
      'PUT',
      `${STORE}/field-plan/product-targets`,
      (target, opened) => ({ ...MONTH, ...focusOn(target), loaded: opened ? focusOn(opened) : { products: [] } }),
    ],
  ],
];

// Kwabena, the manager, saves first and Abena, the owner, second. The last two saves then check
// the cases in which nobody may be told.
test.each(FORMS)(
  '%s: whoever saved the same field before hears of it once, with both figures',
  async (_, [opened, one, two], told, call) => {
    const [manager, owner] = [await cloud.signIn('kwabena'), await cloud.signIn('abena')];
    const [method, path, body] = await call(owner);
    await manager.succeed(method, path, body(one, opened));
    // The owner still sends the value from before the manager's save as `loaded`. For the partner
    // that is “Old” while “Gate 4” stands, so “Gate 5” replaces something that she has not seen.
    await owner.succeed(method, path, body(two, opened));
    expect([await inboxOf(manager), await inboxOf(owner)]).toEqual([[expect.stringMatching(told)], []]);
    // Whoever sees what stands has decided, and whoever says the same replaces nothing.
    await manager.succeed(method, path, body(one, two));
    // After the manager's save `one` stands again. The owner's `loaded` is out of date, but she
    // sends that very value, so nothing is lost by it.
    await owner.succeed(method, path, body(one, two));
    // Only the number of messages counts here: the manager still has the one from before, and the
    // owner has none although her value was replaced, because the manager had seen it.
    expect([await inboxOf(manager), await inboxOf(owner)]).toMatchObject([{ length: 1 }, []]);
  },
);

test('of a plan each goal, stop and focus product is merged by itself, and a removal is told too', async () => {
  const [manager, owner] = [await cloud.signIn('kwabena'), await cloud.signIn('abena')];
  const stop = (key: string, planned_time: string | null = null) => ({
    customer_id: demoCustomerId(key),
    planned_time,
  });
  // A plan that is saved without `loaded` sends none at all, as undefined is left out of the JSON.
  // The first save of the goals works that way.
  const put = async (till: TestTill, part: string, plan: object, loaded?: object) =>
    (await till.succeed('PUT', `${STORE}/field-plan/${part}`, { ...MONTH, ...plan, loaded })).data;
  const round = (till: TestTill, stops: object[], loaded?: object[]) =>
    till.succeed('PUT', `${STORE}/field-plan/routes`, { ...WEEKDAY, stops, loaded: loaded && { stops: loaded } });

  const opened = [stop('kofi'), stop('suame'), stop('adwoa')];
  await round(owner, opened);
  // Against the opened round the manager drops Kofi, gives Suame a time and puts Adwoa first.
  await round(manager, [stop('adwoa'), stop('suame', '08:30')], opened);
  // The owner starts from the same opened round, gives Kofi and Adwoa a time, and leaves Suame as
  // it was loaded.
  const { data } = await round(owner, [stop('kofi', '07:00'), stop('suame'), stop('adwoa', '10:00')], opened);
  // The manager's order and his 08:30 survive, since the owner changed neither against what she
  // had loaded. Kofi comes back at the end because she did change that stop.
  expect(data.stops).toMatchObject([stop('adwoa', '10:00'), stop('suame', '08:30'), stop('kofi', '07:00')]);
  // Kofi is the only loss. Adwoa's new time replaces nothing, because the manager had only moved
  // that stop.
  expect(await inboxOf(manager)).toEqual([expect.stringMatching(/removed it.* set the planned time to “07:00”/)]);

  const goals = (visits: number, sales_cents: number) => ({ agents: [{ agent_user_id: YAW, visits, sales_cents }] });
  await put(owner, 'targets', goals(80, 1000));
  await put(manager, 'targets', goals(90, 1000), goals(80, 1000));
  // The 80 visits equal what the owner had loaded, so they are no change of hers and the manager's
  // 90 stays, while her 2000 replaces the 1000.
  expect(await put(owner, 'targets', goals(80, 2000), goals(80, 1000))).toMatchObject(goals(90, 2000));
  // Emptying the list removes the goal. She says that she saw 80 visits while 90 stand, so the
  // manager loses a figure unseen.
  await put(owner, 'targets', { agents: [] }, goals(80, 2000));
  // The newest message comes first, and the one about the round follows it.
  expect(await inboxOf(manager)).toEqual([expect.stringMatching(/visits goal to 90.* removed it/), expect.anything()]);
  expect(await inboxOf(owner)).toEqual([]);
});

/** Made by the owner, changed by the manager, and removed by the owner as `seen`. */
type Removal = [
  name: string,
  list: (owner: TestTill) => Promise<string>,
  made: JsonRecord,
  edit: JsonRecord,
  at?: string,
];

/**
 * Departments lie under an institution, so a new one is made each time this is called, and the
 * path of its list is returned.
 */
const institution = async (owner: TestTill) => `${await made(owner, '/institutions', { name: 'KNUST' })}/departments`;

/**
 * The edit goes to the record's path with the last entry added, where there is one, while the
 * removal goes to the record's path itself.
 */
const REMOVALS: Removal[] = [
  ['a partner', async () => `${STORE}/partners`, { name: 'Hotels', kind: 'hotel' }, { notes: 'Gate 4' }],
  ['a price book', async () => `${STORE}/price-books`, { name: 'Term' }, { name: 'Spring' }],
  ['a supplier', async () => `${await business()}/suppliers`, { name: 'Volta Foods' }, { address: 'Adum' }],
  ['an institution', async () => '/institutions', { name: 'KNUST' }, { notices: 'Gate 4' }, '/notices'],
  ['a department', institution, { name: 'Law' }, { sms_slot_1: 'Hello' }, '/settings'],
];

test.each(REMOVALS)(
  '%s is removed: whoever changed it unseen hears of it',
  async (_, listOf, record, edit, at = '') => {
    const [manager, owner] = [await cloud.signIn('kwabena'), await cloud.signIn('abena')];
    const list = await listOf(owner);
    // Finds the row as a list shows it, which is what a form would send back as `loaded`.
    // Institutions are read from another path than the one they are made at, and the lists come
    // wrapped in different ways.
    const read = async (path: string) => {
      const answer = await owner.succeed('GET', list === '/institutions' ? '/institutions/me' : list);
      const rows: any[] = answer.data?.partners ?? answer.data?.price_books ?? answer.data ?? answer;
      return rows.find(({ id }) => path.endsWith(id));
    };
    const told: number[] = [];
    // The removal that has seen the edit goes first. The inbox is counted after each round and
    // never emptied, so [0, 1] shows that only the second one told anybody; the other way round
    // would give [1, 1].
    for (const isSeen of [true, false]) {
      const path = await made(owner, list, record);
      // Has to be read before the manager's edit, as it stands for a form that was opened too
      // early.
      const before = await read(path);
      await manager.succeed('PATCH', path + at, edit);
      await owner.succeed('DELETE', path, { loaded: isSeen ? await read(path) : before });
      told.push((await inboxOf(manager)).length);
    }
    expect(told).toEqual([0, 1]);
    expect(await inboxOf(manager)).toEqual([expect.stringMatching(/You set the .* has removed it/)]);
    expect(await inboxOf(owner)).toEqual([]);
  },
);

test('a price book is removed: whoever has set prices in it since it was seen hears of it once', async () => {
  const [manager, owner] = [await cloud.signIn('kwabena'), await cloud.signIn('abena')];
  const path = await made(owner, `${STORE}/price-books`, { name: 'Term' });
  // Taken before any price is set, so it describes the book without the manager's work. His change
  // goes to the grid and not to the fields of the book, and still has to be told.
  const loaded = (await owner.succeed('GET', path)).data;
  const change = { ...(await riceUnit()), sell_price_cents: 850 };
  await manager.succeed('PATCH', `${path}/grid`, { changes: [change] });
  await owner.succeed('DELETE', path, { loaded });
  expect(await inboxOf(manager)).toEqual([expect.stringMatching(/You changed the prices.* has removed it/)]);
});

test('a product is put on another shelf, and then removed: whoever changed it unseen hears of both', async () => {
  const [manager, owner] = [await cloud.signIn('kwabena'), await cloud.signIn('abena')];
  const { name, price_cents } = await cloud.row('products', RICE);
  const labelPath = `${await business()}/shelf-labels`;
  const [grains, offers] = [
    await owner.succeed('POST', labelPath, { name: 'Grains', store_id }),
    await owner.succeed('POST', labelPath, { name: 'Offers', store_id }),
  ];
  // `shown` is the label that the form displayed, which need not be the one that is stored.
  const place = (till: TestTill, shelf_label_id: string | null, shown: string | null) =>
    till.succeed('PUT', `/products/${RICE}?store_id=${store_id}`, {
      shelf_label_id,
      loaded: { shelf_label_id: shown },
    });
  await place(manager, null, grains.id);
  // Whoever sees that it stands nowhere has replaced nobody's choice.
  await place(owner, grains.id, null);
  await place(manager, offers.id, grains.id);
  // The owner believes that the product stands nowhere while “Offers” is stored, so this is the
  // one move of the four that overrules somebody.
  await place(owner, grains.id, null);
  const moved = expect.stringMatching(/shelf label to “Offers”.* set it to “Grains”/);
  expect(await inboxOf(manager)).toEqual([moved]);

  // The removal below still carries the price from before this rise as loaded, so the manager's
  // new price goes unseen.
  await manager.succeed('PUT', `/products/${RICE}`, { price_cents: price_cents + 100 });
  const removal = { confirm_name: name, loaded: { name, price_cents } };
  await owner.succeed('DELETE', `${await business()}/products/${RICE}`, removal);
  // The order is left open here, and further messages would be accepted too.
  expect(await inboxOf(manager)).toEqual(
    expect.arrayContaining([moved, expect.stringMatching(/You set the price to .* has removed it/)]),
  );
});

// An approval sends no `loaded`. What counts as seen is the customer as they were when the removal
// was recommended.
test('a customer is removed as recommended: whoever changed them since hears of it', async () => {
  const [rep, manager, owner] = [await cloud.signIn('yaw'), await cloud.signIn('kwabena'), await cloud.signIn('abena')];
  const id = demoCustomerId('akua');
  const queue = `${STORE}/customer-delete-recommendations`;
  const edit = (change: JsonRecord) =>
    manager.push(operation('customers', { id, base_version: 99, ...change }, 'update'));
  await edit({ email: 'akua@shop.gh' });
  await rep.succeed('POST', `${STORE}/customers/${id}/claim`, {});
  // The clock moves before and after the recommendation, so that the email is clearly older than
  // it and the notes are clearly newer.
  await cloud.advanceClock(60_000);
  const { data } = await rep.succeed('POST', queue, { customer_id: id, reason: 'Moved to Tamale' });
  await cloud.advanceClock(60_000);
  await edit({ notes: 'Open again' });
  await owner.succeed('POST', `${queue}/${data.id}/approve`, {});
  // Only the notes are told, at the very start of the message. The email was set before the
  // recommendation and counts as seen.
  expect(await inboxOf(manager)).toEqual([
    expect.stringMatching(/^You set the notes to “Open again”.* has removed it/),
  ]);
});
