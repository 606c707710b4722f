/*
 * Describes the calls for visits, the stock that Sales Reps carry, the plan of a month and map
 * tiles: what each takes, answers and refuses. It is data without logic, keyed by method and path.
 * Pieces that several calls share are constants, so a change to one of them reaches each call that
 * spreads or names it. `satisfies CallShapes` checks the tables and still keeps their exact keys
 * and types for whoever imports them.
 */
import { wordsOf } from '#db/schema/index.ts';
import { columnsOf, row, typedColumnsOf } from '../contract/rows.ts';
import {
  asOpened,
  type CallShapes,
  date,
  file,
  flag,
  integer,
  maybe,
  note,
  number,
  ONLY_LOCAL,
  oneOf,
  orNull,
  record,
  text,
  time,
} from '../contract/words.ts';

const NOT_OFFERED = 'SALES_REPS_OUTLET_UNAVAILABLE: A Sales Rep, and the outlet sells to others than businesses too.';

const refuses = { 403: NOT_OFFERED };

/**
 * In the body of the end call the columns are spread last, so where `typedColumnsOf` names a field
 * that stands above it, its word for that field wins.
 */
export const visitCalls = {
  'GET /stores/:storeId/agent-visits': {
    about: "Everybody's, the latest first. A device ends its visits that are missing here.",
    query: { status: maybe(text), limit: note(maybe(integer), 'at most 500; 200, unless it says so') },
    reply: { data: [row('agent_visits')] },
    refuses,
  },
  'POST /stores/:storeId/agent-visits/:visitId/end': {
    about:
      'May come before the visit itself, which is a 404, and after its end, to which it then adds what that lacks.',
    body: {
      ended_at: maybe(time),
      end_latitude: maybe(number),
      end_longitude: maybe(number),
      ...typedColumnsOf('agent_visits'),
    },
    reply: { data: row('agent_visits') },
    refuses,
  },
} satisfies CallShapes;

const baseUnits = note(number, 'in base units');

/**
 * `bag` can be null while `items` is still a list, so a reader has to handle somebody without a
 * van. Load-out and return answer with this too: the stock as it is afterwards, not what was
 * moved.
 */
const vanStock = {
  data: record('VanStock', {
    bag: orNull({
      id: text,
      merchant_id: orNull(text),
      code: orNull(text),
      name: text,
      assigned_user_id: orNull(text),
    }),
    items: [{ product_id: text, quantity_base: baseUnits, product_name: orNull(text), sku: orNull(text) }],
  }),
};

/**
 * The one element describes each entry of a list of any length.
 */
const goods = [{ product_id: text, quantity_base: baseUnits }] as const;

/**
 * The list of vans reuses `van.data`, so a field added here shows up there as well as in the
 * answers about a single van.
 */
const van = {
  data: record('Van', {
    id: text,
    name: text,
    code: orNull(text),
    assigned_user_id: orNull(text),
    assignee_name: orNull(text),
    assignee_role: orNull(text),
    sku_count: integer,
    unit_count: baseUnits,
  }),
};

/**
 * A first request goes without it and may get a 409. The same request with the flag set then goes
 * through.
 */
const confirmed = { confirm_in_use: note(maybe(flag), 'a manager has agreed to what was refused') };

const IN_USE = 'FIELD_STOCK_IN_USE: A Sales Rep uses it.';
const NOT_EMPTY = 'FIELD_STOCK_NOT_EMPTY: It holds stock.';

/**
 * Deleting a van lists the first two codes as well but takes no body, so there they can't be
 * confirmed away.
 */
const ASSIGNED = {
  409: `${IN_USE} ${NOT_EMPTY} FIELD_STOCK_TARGET_HAS_BAG: They have another one. Each of them until it is confirmed.`,
};

/**
 * The `agent-bags` paths go by the person who carries the stock, the `field-stock` paths by the
 * van. Creating a van may be repeated because the client can choose the id: a retry after a lost
 * answer then finds the same van and makes no second one.
 */
export const vanCalls = {
  'GET /stores/:storeId/agent-bags/me': { reply: vanStock, refuses },
  'GET /stores/:storeId/agent-bags/:userId': { reply: vanStock, refuses },
  'POST /stores/:storeId/agent-bags/me/loadout': {
    about: "From the outlet's floor.",
    body: { items: goods },
    reply: vanStock,
    refuses: { ...refuses, 409: 'More than is there.' },
  },
  'POST /stores/:storeId/agent-bags/me/return': {
    about: "To the outlet's floor.",
    body: { items: note(maybe(goods), 'left out: all') },
    reply: vanStock,
    refuses: { ...refuses, 409: 'More than is there.' },
  },
  'GET /stores/:storeId/field-stock': { reply: { data: [van.data] } },
  'POST /stores/:storeId/field-stock': {
    isRepeatable: true,
    body: {
      id: note(maybe(text), 'from the client; the same again is the same one'),
      name: text,
      assigned_user_id: maybe(text),
      ...confirmed,
    },
    reply: van,
    refuses: ASSIGNED,
  },
  'PATCH /stores/:storeId/field-stock/:id': { body: { name: text }, reply: van },
  'DELETE /stores/:storeId/field-stock/:id': {
    reply: { data: { id: text } },
    refuses: { 409: `${IN_USE} ${NOT_EMPTY}` },
  },
  'POST /stores/:storeId/field-stock/:id/assign': {
    body: { assigned_user_id: note(text, 'an active Sales Rep of the outlet'), ...confirmed },
    reply: van,
    refuses: ASSIGNED,
  },
  'POST /stores/:storeId/field-stock/:id/unassign': {
    body: confirmed,
    reply: van,
    refuses: { 409: `${IN_USE} ${NOT_EMPTY} Each of them until it is confirmed.` },
  },
} satisfies CallShapes;

const month = note(maybe(text), "YYYY-MM; else this month's");

/**
 * For the two plans that go by month. A round goes by its date and words its own refusal.
 */
const OVER = { 400: 'That month is over.' };

/**
 * The columns named here are the ones left out; the goals themselves, such as `visits` and
 * `sales_cents`, remain. `targets` adds `agent_user_id` again for each rep, as the team's default
 * has none.
 */
const goals = columnsOf(
  'agent_targets',
  'id',
  'store_id',
  'agent_user_id',
  'month_start',
  'version',
  'created_at',
  'updated_at',
  'deleted_at',
);

const targets = {
  data: record('FieldTargets', {
    month_start: date,
    default: note(orNull(goals), "the team's"),
    agents: [{ agent_user_id: text, name: orNull(text), ...goals }],
  }),
};

const weekday = note(maybe(integer), '1 is Monday');

/**
 * `data` itself is null where there is no round. A round is for a weekday or for one date, hence
 * both can be null.
 */
const route = {
  data: orNull(
    record('FieldRoute', {
      id: text,
      agent_user_id: text,
      weekday: orNull(integer),
      route_date: orNull(date),
      zone_name: orNull(text),
      stops: [{ customer_id: text, sequence: integer, planned_time: note(orNull(text), 'HH:MM') }],
    }),
  ),
};

/**
 * The words come from the schema, so a new metric there is at once allowed in the request and in
 * the reply.
 */
const METRIC = oneOf(...wordsOf('outlet_product_sales_targets', 'metric_type'));

/**
 * The number means nothing without its `metric_type`: 500 is 500 base units for a goal in units,
 * but 5.00 in money for revenue.
 */
const targetValue = note(orNull(integer), 'base units, or cents for revenue');

/**
 * Goals stay in base units whatever unit is shown: with a carton of 40, a target of 400 reads as
 * 10 cartons.
 */
const productTargets = {
  data: record('FocusProducts', {
    month_start: date,
    max_products: integer,
    products: [
      {
        product_id: text,
        product_name: maybe(text),
        metric_type: METRIC,
        target_value: targetValue,
        target_uom_id: orNull(text),
        target_uom_name: orNull(text),
        conversion_factor: note(number, 'base units in that unit'),
        sort_order: integer,
        progress: { outlet_actual: note(number, 'sold in that month, as the goal counts') },
      },
    ],
  }),
};

/**
 * Used twice in the request, as what is to be saved and, through `asOpened`, as what the client
 * had loaded. Both need the same fields, or a change could not be told from what was there before.
 * The same goes for `round` and `focusProducts`.
 */
const monthGoals = {
  default: maybe(typedColumnsOf('agent_targets')),
  agents: [{ agent_user_id: text, ...typedColumnsOf('agent_targets') }],
} as const;

const round = {
  zone_name: maybe(text),
  stops: [{ customer_id: text, sequence: maybe(integer), planned_time: note(maybe(text), 'HH:MM') }],
} as const;

const focusProducts = {
  products: [
    {
      product_id: text,
      metric_type: METRIC,
      target_value: maybe(targetValue),
      target_uom_id: maybe(text),
      sort_order: maybe(integer),
    },
  ],
} as const;

/**
 * Say two managers open a goal of 9 visits and one saves 12. The other still sends 9, with 9 in
 * `loaded`, so the 12 stays. Without `loaded` it would go back to 9.
 */
const MERGED = 'With `loaded` what was not changed there stays as a colleague may have saved it meanwhile.';

export const planCalls = {
  'GET /stores/:storeId/field-plan/targets': { query: { month }, reply: targets },
  'PUT /stores/:storeId/field-plan/targets': {
    about: `Replaces all goals of the month. ${MERGED}`,
    body: { month, ...monthGoals, loaded: asOpened(monthGoals) },
    reply: targets,
    refuses: OVER,
  },
  'GET /stores/:storeId/field-plan/routes': {
    about: 'The round of a weekday, or of one date.',
    query: { agent_user_id: text, weekday, date: maybe(date) },
    reply: route,
  },
  'PUT /stores/:storeId/field-plan/routes': {
    about: `Replaces its stops. ${MERGED}`,
    body: { agent_user_id: text, weekday, route_date: maybe(date), ...round, loaded: asOpened(round) },
    reply: route,
    refuses: { 400: 'That date is over.' },
  },
  'GET /stores/:storeId/field-plan/product-targets': { query: { month }, reply: productTargets },
  'PUT /stores/:storeId/field-plan/product-targets': {
    about: `Replaces them. ${MERGED} Devices get the rows of the current month only.`,
    body: { month, ...focusProducts, loaded: asOpened(focusProducts) },
    reply: productTargets,
    refuses: OVER,
  },
} satisfies CallShapes;

/**
 * `:file` takes the row and its ending together: in `/tiles/3/4/5.png` z is 3, x is 4 and the file
 * is `5.png`.
 */
export const tileCalls = {
  'GET /tiles/:z/:x/:file': {
    about: `A pale map tile, "{y}.png". ${ONLY_LOCAL}`,
    reply: file('image/png'),
  },
} satisfies CallShapes;
