/*
 * Answers which reports somebody may open, at one till or across the outlets of a business. Fixed
 * lists of entries are turned into descriptions, and for each actor the reasons against each entry
 * are gathered; an entry without reasons is enabled. An actor stands for a member at one outlet,
 * so the same person may have a report at one and not at another. The library also gives one
 * merged list, in which the most favourable outlet decides.
 */
import { SEES_COST } from '#lib/trade/money/costs.ts';
import type { Right } from '#lib/trade/people/rights.ts';
import { isB2BStoreTargetEnabled, normalizeStoreTargets } from '#lib/trade/people/store-targets.ts';
import { OFFLINE_CORE_IDS, TILL_REPORTS } from '#lib/trade/till-reports.ts';
import { described } from '../core/call.ts';
import { type Actor, actorsInBusiness, can } from '../members/access.ts';
import { ANY_MEMBER, atOutlet, inBusiness } from '../members/entries.ts';
import { ANY_RIGHT } from '../members/rights.ts';
import { reportCatalogCalls } from './calls.ts';
import { READERS } from './readers.ts';

/**
 * The order of the fields matters: id, title and domain are all plain strings, so the type checker
 * does not notice when two of them change places.
 */
type Entry = [id: string, title: string, domain: string, permission: Right];

/**
 * The till offers these in the order of TILL_REPORTS, and the library takes its share from the
 * same list, so a title or right is changed in one place for both.
 */
const OFFERED_AT_TILLS = Object.entries(TILL_REPORTS).map(
  ([id, { title, domain, permission }]): Entry => [id, title, domain, permission],
);

/**
 * These stand apart because `reasonsAgainst` asks whether an entry is in this very list, to apply
 * the rule for Sales Reps.
 */
const FIELD_REPORTS: Entry[] = [
  ['agent_visits', 'Sales Rep scoreboard', 'staff', 'reports:view_staff'],
  ['field_agent_run', 'Sales Rep run', 'staff', 'reports:view_staff'],
  ['agent_no_sale_reasons', 'No-sale reasons', 'staff', 'reports:view_staff'],
  ['field_target_attainment', 'Field targets', 'staff', 'reports:view_staff'],
  ['field_merchandising', 'Merchandising', 'staff', 'reports:view_staff'],
  ['field_merchandising_gallery', 'Shelf photos', 'staff', 'reports:view_staff'],
  ['field_stock_count', 'Field stock counts', 'staff', 'reports:view_staff'],
  ['field_visit_collections', 'Visit collections', 'staff', 'reports:view_staff'],
];

/**
 * The order here is the order in the library. The spreads keep the same entry objects, which the
 * rule for FIELD_REPORTS relies on. An entry alone does not make a report appear: the route also
 * wants a reader for its id, except for the inbox.
 */
const LIBRARY_REPORTS: Entry[] = [
  ['command_dashboard', 'Command dashboard', 'sales', 'reports:view_sales'],
  ['pivot_builder', 'Pivot builder', 'sales', 'reports:view_sales'],
  ['daily_summary', 'Daily summary', 'sales', 'reports:view_sales'],
  ['outlet_compare', 'Outlet comparison', 'sales', 'reports:view_sales'],
  ['channel_mix', 'Channel mix', 'sales', 'reports:view_sales'],
  ...OFFERED_AT_TILLS.filter(([id]) => !['till_day_close', 'slow_stock'].includes(id)),
  ['institution_book', 'Institution book', 'customers', 'reports:view_sales'],
  ['stock_valuation', 'Stock valuation', 'inventory', 'reports:view_inventory'],
  ['stock_movements', 'Stock movements', 'inventory', 'reports:view_inventory'],
  ['cover_reorder', 'Cover and reorder', 'inventory', 'reports:view_inventory'],
  ['dead_stock', 'Dead stock', 'inventory', 'reports:view_inventory'],
  ['shrinkage', 'Shrinkage', 'inventory', 'reports:view_inventory'],
  ['transfers', 'Transfers', 'inventory', 'reports:view_inventory'],
  ['purchase_orders', 'Purchase orders', 'inventory', 'reports:view_inventory'],
  ['credit_aging', 'Credit aging', 'finance', 'reports:view_financial'],
  ['cogs_estimated', 'Estimated cost of goods', 'finance', 'reports:view_financial'],
  ['funds_status', 'Funds status', 'finance', 'reports:view_financial'],
  ['escrow_board', 'Escrow board', 'finance', 'reports:view_financial'],
  ['listed_channel_escrow', 'Marketplace funds', 'finance', 'reports:view_financial'],
  ['fiscal_inbox', 'Fiscal inbox', 'finance', 'reports:view_financial'],
  ['fulfilment_cycle_time', 'Fulfilment cycle time', 'fulfilment', 'reports:view_sales'],
  ['batch_sla', 'Batches on time', 'fulfilment', 'reports:view_sales'],
  ...FIELD_REPORTS,
];

/** It holds nothing but what goods cost. */
const COST_REPORT = 'cogs_estimated';

/**
 * The one place where an entry gets the field names of the contract. What depends on who asks is
 * added later, by `resolve`.
 */
const describe = ([id, title, domain, permission]: Entry) => ({
  id,
  title,
  domain,
  permission,
  offline_core: OFFLINE_CORE_IDS.some((core) => core === id),
  metric_ids: [],
  phase: 1,
});

/**
 * It searches the whole library, also reports that the route would not offer, and gives undefined
 * for an unknown id. It asks for no rights, so whoever calls it has to check those separately.
 */
export const libraryReport = (id: string) => LIBRARY_REPORTS.map(describe).find((report) => report.id === id);

/**
 * At most one reason comes back, and a lacking right goes before the rule for outlets. An empty
 * list means that nothing stands against the report.
 */
function reasonsAgainst(actor: Actor, entry: Entry) {
  const { id, permission } = describe(entry);
  // The cost report takes two rights, its own and the one to see costs; the other reports need
  // only their own.
  if (!can(actor, permission) || (id === COST_REPORT && !can(actor, SEES_COST))) {
    return [
      { code: 'permission', message: 'You need a manager permission to open this report.', lock: true, permission },
    ];
  }
  // `includes` compares by identity, so a copy of an entry with the same words would slip past
  // this rule.
  if (FIELD_REPORTS.includes(entry) && !isB2BStoreTargetEnabled(actor.store.target)) {
    const message = 'Sales Reps work only at outlets that sell to companies.';
    return [{ code: 'auto_rule', message, lock: false, rule: 'sales_reps' }];
  }
  return [];
}

/**
 * Reasons come from a function, so that the same code serves one actor or a merged view of
 * several. `enabled` is derived from them and cannot contradict them.
 */
function resolve(entries: Entry[], surface: string, reasonsOf: (entry: Entry) => object[]) {
  return entries.map((entry) => {
    const reasons = reasonsOf(entry);
    return { ...describe(entry), enabled: reasons.length === 0, reasons, surfaces: [surface] };
  });
}

/**
 * Each entry lands in exactly one of the two lists, and both keep the order of the entries.
 */
function outletCatalog(actor: Actor, entries: Entry[], surface: string) {
  const reports = resolve(entries, surface, (entry) => reasonsAgainst(actor, entry));
  return {
    store_id: actor.store.id,
    store_name: actor.store.name,
    audiences: normalizeStoreTargets(actor.store.target),
    artifacts: reports.filter(({ enabled }) => enabled),
    exclusions: reports.filter(({ enabled }) => !enabled),
  };
}

export const reportCatalogRoutes = described(reportCatalogCalls, {
  'GET /reports/catalog': atOutlet(ANY_MEMBER, (call) => ({
    ...outletCatalog(call.actor, OFFERED_AT_TILLS, 'till'),
    version: 1,
  })),

  'GET /merchants/:merchantId/reports/catalog': inBusiness(ANY_RIGHT, (call) => {
    // One actor for each outlet, with the rights and the store that count there.
    const actors = actorsInBusiness(call, call.params.merchantId);
    // The inbox has calls of its own.
    const offered = LIBRARY_REPORTS.filter(([id]) => id in READERS || id === 'fiscal_inbox');
    return {
      outlets: actors.map((actor) => outletCatalog(actor, offered, 'cc')),
      resolved_artifacts: resolve(offered, 'cc', (entry) => {
        // An empty list from one outlet is enough to enable the report. With a lacking right at
        // the first and nothing at the second, the result is empty; with reasons at both, those of
        // the first are shown.
        const reasons = actors.map((actor) => reasonsAgainst(actor, entry));
        return reasons.find((own) => own.length === 0) ?? reasons[0] ?? [];
      }),
    };
  }),
});
