/*
 * Writes the field agent's past and planned work for the Adum outlet: customer handovers, days on
 * duty, visits with what was done on them, weekly routes, monthly targets and focus products.
 * seedFieldWork runs the three parts, and YAWS gives most of the rows the same outlet, merchant
 * and agent. Coordinates, a customer's name and a product picture are copied from rows already in
 * the database, so outlets, customers and products must be seeded first. The trade passed in adds
 * visits and duty days to the fixed ones and sets how far back the targets reach.
 */
import { toIso } from '#lib/time.ts';
import type { Cloud } from '../core/cloud.ts';
import { found } from '../core/refusal.ts';
import { create, save } from '../core/rows.ts';
import { monthStartOf, saveProductPlan } from '../field/focus-products.ts';
import {
  DEMO_BUSINESS,
  DEMO_OUTLETS,
  DEMO_PEOPLE,
  demoCustomerId,
  demoId,
  demoProductId,
  demoUnitId,
} from './business.ts';
import type { Timeline } from './timeline.ts';
import type { Trade } from './trade.ts';

const store_id = DEMO_OUTLETS.adum.id;
const YAWS = { store_id, merchant_id: DEMO_BUSINESS.id, agent_user_id: DEMO_PEOPLE.yaw.id };

/**
 * The order of the entries is the order of the stops, because seedPlan numbers them as it walks
 * the object.
 */
export const ROUTE = { adwoa: '08:30', bantama: '10:00', efua: '12:00', suame: '14:00' };

/** The one on which Mama Adwoa paid off part of her debt. */
export const COLLECTING_VISIT = 'adwoa-collecting';

export interface PastVisit {
  /** The customer's. */
  key: string;
  /**
   * Defaults to the customer's key, so a second visit to the same customer needs an id of its own;
   * otherwise both would be saved under one row id.
   */
  id?: string;
  /** Yesterday by default. */
  daysAgo?: number;
  /**
   * Decimal hours: 9.75 is 09:45.
   */
  hour: number;
  unproductive_reason?: string;
}

export const VISITS: PastVisit[] = [
  { key: 'adwoa', id: COLLECTING_VISIT, daysAgo: 8, hour: 9.75 },
  { key: 'suame', hour: 9 },
  { key: 'adwoa', hour: 11 },
  { key: 'efua', hour: 14, unproductive_reason: 'sufficient_stock' },
];

/**
 * Takes the visit's own id where it has one, such as COLLECTING_VISIT, and the customer's key
 * otherwise.
 */
export const demoVisitId = (customer: string): string => demoId('agent_visits', customer);

/**
 * One full day on duty, 08:00 to 16:30, checked in and out at the outlet's own position. The key
 * must differ from day to day, since the row id is made from it.
 */
function seedWorkday(cloud: Cloud, time: Timeline, key: string, daysAgo: number): void {
  const at = (hour: number) => toIso(time.daysAgo(daysAgo, hour));
  const { latitude, longitude } = cloud.db.get('stores', store_id) ?? {};
  const day = {
    checkin_latitude: latitude,
    checkin_longitude: longitude,
    checkout_latitude: latitude,
    checkout_longitude: longitude,
    status: 'checked_out',
    checkin_at: at(8),
    checkout_at: at(16.5),
    checkout_kind: 'self',
    created_at: at(8),
  };
  save(cloud, 'agent_duty_sessions', { ...YAWS, ...day, id: demoId('agent_duty_sessions', key) });
}

function seedVisits(cloud: Cloud, time: Timeline, trade: Trade): void {
  const at = (hour: number) => toIso(time.daysAgo(1, hour));
  seedWorkday(cloud, time, 'yaw', 1);
  // Several visits on one day share a single duty session, so the days pass through a Set; the
  // suffix keeps each day's id apart from yesterday's 'yaw'.
  for (const daysAgo of new Set(trade.visits.map((visit) => visit.daysAgo)))
    seedWorkday(cloud, time, `yaw:${daysAgo}`, daysAgo);

  for (const { key, id = key, daysAgo = 1, hour, unproductive_reason } of [...VISITS, ...trade.visits]) {
    // Each visit lasts half an hour: hour 11 becomes 11:00 to 11:30.
    const [start, end] = [hour, hour + 0.5].map((own) => toIso(time.daysAgo(daysAgo, own)));
    // The visit starts and ends at the customer's stored position, which agrees with the check-in
    // distance of 0. A customer without coordinates leaves these fields undefined.
    const { latitude, longitude } = cloud.db.get('customers', demoCustomerId(key)) ?? {};
    save(cloud, 'agent_visits', {
      ...YAWS,
      id: demoVisitId(id),
      customer_id: demoCustomerId(key),
      status: 'ended',
      created_at: start,
      started_at: start,
      ended_at: end,
      start_latitude: latitude,
      start_longitude: longitude,
      end_latitude: latitude,
      end_longitude: longitude,
      checkin_distance_meters: 0,
      unproductive_reason,
    });
  }
  const product_id = demoProductId('NP-119');
  const activities = {
    merchandising: { product_ids: [product_id], photo_urls: [cloud.db.get('products', product_id)?.image_url] },
    stock_count: {
      lines: [{ product_id, name: 'Sardines in oil 125 g', qty: 14, uom_id: demoUnitId('Tin'), uom_name: 'Tin' }],
    },
  };
  // Both activities are stamped 11:15 yesterday, inside the 11:00 to 11:30 visit that has the
  // plain 'adwoa' id; the older visit to that customer has its own id and gets none.
  for (const [activity_type, payload] of Object.entries(activities)) {
    create(cloud, 'agent_visit_activities', {
      ...YAWS,
      visit_id: demoVisitId('adwoa'),
      activity_type,
      payload,
      created_at: at(11.25),
    });
  }
  const kiosk = cloud.db.get('customers', demoCustomerId('suame'));
  // Hour 9.4 is 09:24, within this customer's visit from 09:00 to 09:30. Moving the visit in
  // VISITS means moving this time too.
  create(cloud, 'agent_visit_activities', {
    ...YAWS,
    visit_id: demoVisitId('suame'),
    activity_type: 'feedback',
    payload: {
      outcome: 'come_back_later',
      latitude: kiosk?.latitude,
      longitude: kiosk?.longitude,
      notes: 'Wants tomato paste after market day.',
      competitor_price_cents: 330,
    },
    created_at: at(9.4),
  });
}

function seedPlan(cloud: Cloud, time: Timeline, trade: Trade): void {
  // The same stops are repeated on each of the five weekdays, with sequence starting at 1.
  for (const weekday of [1, 2, 3, 4, 5]) {
    const route = save(cloud, 'agent_routes', {
      ...YAWS,
      id: demoId('agent_routes', String(weekday)),
      weekday,
      zone_name: 'Bantama and Suame',
    });
    Object.entries(ROUTE).forEach(([key, planned_time], index) => {
      create(cloud, 'agent_route_stops', {
        route_id: route.id,
        customer_id: demoCustomerId(key),
        sequence: index + 1,
        planned_time,
      });
    });
  }
  const goals = {
    sales_cents: 2500000,
    visits: 80,
    new_customers: 6,
    attendance_pct: 90,
    visits_pct: 80,
    productive_pct: 70,
  };
  // Targets are set for the current month and for the month in which the trade began. Dates are
  // cut to year and month, so when both fall in one month the Set leaves a single row: 20 days
  // back from the 25th gives one, from the 10th two.
  for (const month of new Set([time.dateIn(0), time.dateIn(-trade.days)].map((date) => date.slice(0, 7))))
    create(cloud, 'agent_targets', { ...goals, store_id, month_start: `${month}-01` });

  const focus = [
    {
      product_id: demoProductId('NP-137'),
      metric_type: 'units',
      target_value: 40 * 40,
      target_uom_id: demoUnitId('Carton'),
    },
    { product_id: demoProductId('NP-119'), metric_type: 'revenue', target_value: 600000 },
  ];
  // monthStartOf is given no date, only cloud, so the call is wrapped in time.at to tie the plan
  // to the start time.
  time.at(time.startMs, () =>
    saveProductPlan(cloud, found(cloud.db.get('stores', store_id), 'Outlet'), monthStartOf(cloud), focus),
  );
}

function seedBookKeeping(cloud: Cloud, time: Timeline): void {
  const handedOver = { suame: 'Territory Rebalance', bantama: 'Claimed' };
  // The index staggers the handovers: the first is 24 days ago and the second 23, both at 09:00.
  Object.entries(handedOver).forEach(([key, reason], index) => {
    create(cloud, 'customer_owner_history', {
      customer_id: demoCustomerId(key),
      to_owner: DEMO_PEOPLE.yaw.id,
      reason,
      created_at: toIso(time.daysAgo(24 - index, 9)),
    });
  });
  create(cloud, 'customer_delete_recommendations', {
    store_id,
    customer_id: demoCustomerId('suame'),
    customer_name: cloud.db.get('customers', demoCustomerId('suame'))?.name,
    recommended_by_name: DEMO_PEOPLE.yaw.name,
    reason: 'The owner is moving to Accra and closes the shop at the end of the month.',
    created_at: toIso(time.daysAgo(1, 10)),
  });
}

export function seedFieldWork(cloud: Cloud, time: Timeline, trade: Trade): void {
  seedBookKeeping(cloud, time);
  seedVisits(cloud, time, trade);
  seedPlan(cloud, time, trade);
}
