// Turns a choice of places into the SQL for one product's quantity there. Products are `p`.
import { wordsOf } from '#db/schema/index.ts';
import { CANONICAL_FLOOR_STOCK_EXPR, floorStockJoinsSql } from './floor-stock.ts';
import type { InventoryScope } from './location-options.ts';

export const FLOOR_STOCK_EXPR = CANONICAL_FLOOR_STOCK_EXPR;

/**
 * `qtySql` reads aliases that `joinsSql` brings in, and `bindParams` fills the placeholders of
 * `joinsSql` in order, so the three must be used together.
 */
export interface InventoryQtyPlan {
  kind: InventoryScope['kind'];
  qtySql: string;
  joinsSql: string;
  bindParams: string[];
  locationId?: string;
  fieldStockLocationIds?: string[];
  warehouseIds?: string[];
  excludedFloorLocationId?: string | null;
}

interface PlanInput {
  scope: InventoryScope;
  assignedWarehouseIds: readonly string[];
  floorLocationId: string | null;
  isolationLocationId?: string | null;
  fieldStockLocationIds?: readonly string[];
}

const LOCATION_TYPE_WORDS: readonly string[] = wordsOf('inventory_locations', 'location_type');

export const FLOOR_QTY_PLAN: InventoryQtyPlan = {
  kind: 'floor',
  qtySql: FLOOR_STOCK_EXPR,
  joinsSql: floorStockJoinsSql(),
  bindParams: [],
};

/** By location alone: a warehouse's balance may stand under any outlet of the business. */
function balanceSum(ids: string[]) {
  // Without ids the quantity is a plain 0 and no join is made, which avoids an empty `IN ()`.
  if (ids.length === 0) return { qtySql: '0', joinsSql: '', bindParams: [] };
  // Summing per product before the join keeps one row per product. The left join keeps products
  // without a balance, and COALESCE turns their null into 0.
  const joinsSql = `
    LEFT JOIN (SELECT product_id, SUM(quantity_base) AS qty FROM inventory_balances
               WHERE location_id IN (${ids.map(() => '?').join(', ')}) GROUP BY product_id) wh_sum
      ON wh_sum.product_id = p.id`;
  return { qtySql: 'COALESCE(wh_sum.qty, 0)', joinsSql, bindParams: ids };
}

function planOf({ scope, floorLocationId, isolationLocationId, ...input }: PlanInput): InventoryQtyPlan {
  // These are not to be summed as warehouse or field stock: words for a location type, which are
  // no ids, the floor, which has its own expression, and the isolation place.
  const skipped = [...LOCATION_TYPE_WORDS, floorLocationId, isolationLocationId];
  const clean = (ids: readonly string[] = []) => [...new Set(ids)].filter((id) => id && !skipped.includes(id));
  const [warehouseIds, fieldStockLocationIds] = [clean(input.assignedWarehouseIds), clean(input.fieldStockLocationIds)];

  // This id does not pass through `clean`, so a floor or isolation id here is stopped by
  // `assertQtyPlanInvariants`, which throws.
  if (scope.kind === 'warehouse') return { ...scope, ...balanceSum([scope.locationId]) };
  if (scope.kind === 'floor') return FLOOR_QTY_PLAN;
  if (scope.kind === 'field_stock') return { ...scope, ...balanceSum(fieldStockLocationIds), fieldStockLocationIds };

  // `scope` is spread after the floor plan so that its `kind` replaces 'floor'.
  const all = {
    ...FLOOR_QTY_PLAN,
    ...scope,
    warehouseIds,
    fieldStockLocationIds,
    excludedFloorLocationId: floorLocationId,
  };
  // Both lists go into one IN, so a place named in both is bound twice but summed once.
  const { qtySql, joinsSql, bindParams } = balanceSum([...warehouseIds, ...fieldStockLocationIds]);
  if (bindParams.length === 0) return all;
  return { ...all, qtySql: `(${all.qtySql}) + ${qtySql}`, joinsSql: all.joinsSql + joinsSql, bindParams };
}

/** The floor is never counted twice, and isolated stock never at all. */
export function assertQtyPlanInvariants(
  { kind, qtySql, joinsSql, bindParams }: InventoryQtyPlan,
  floorLocationId: string | null,
  isolationLocationId: string | null = null,
): void {
  function refuse(isBroken: boolean, message: string): void {
    if (isBroken) throw new Error(message);
  }
  // The floor plan must be the exact shared expression, with no sum beside it. It binds no places,
  // so the checks below are skipped.
  if (kind === 'floor') {
    refuse(qtySql !== FLOOR_STOCK_EXPR, 'floor qtySql must be FLOOR_STOCK_EXPR');
    refuse(/wh_sum|wh_balance/.test(qtySql + joinsSql), 'floor plan must not add a warehouse SUM');
    return;
  }
  refuse(/\b(ib|wh_balance)\.store_id/.test(joinsSql), 'warehouse lookup must not filter inventory_balances.store_id');
  if (kind === 'warehouse') {
    refuse(/FLOOR_STOCK|floor_balance/.test(qtySql), 'warehouse qtySql must not add FLOOR_STOCK_EXPR');
    refuse(bindParams[0] === floorLocationId, 'warehouse plan must not bind the floor location_id');
  }
  // A null floor or isolation id matches no bind, so an outlet without such a place passes.
  for (const id of bindParams) {
    refuse(id === floorLocationId, 'floor location_id must not appear in warehouse binds');
    refuse(id === isolationLocationId, 'qty plan must not bind isolation location_id');
  }
  refuse(/\bIN\s*\(\s*\)/i.test(joinsSql), 'All qty plan must not emit IN ()');
}

/**
 * The plan is checked before it is handed out, so a broken one throws here and not as a wrong
 * quantity later.
 */
export function compileInventoryQtyPlan(input: PlanInput): InventoryQtyPlan {
  const plan = planOf(input);
  assertQtyPlanInvariants(plan, input.floorLocationId, input.isolationLocationId);
  return plan;
}

/** The plan's joins for one outlet: a product made at another outlet then shows this one's floor. */
export function planJoinsAt({ joinsSql, bindParams }: InventoryQtyPlan, storeId: string) {
  // Warehouse and field stock plans hold no floor joins and pass through unchanged.
  if (!joinsSql.includes(FLOOR_QTY_PLAN.joinsSql)) return { sql: joinsSql, bindParams };
  // The floor joins stand before the balance sum, so their four store ids must come before the
  // location ids: places A and B bind as store four times, then A, B. The replacement is a
  // function so that a `$` in the SQL is not read as a pattern.
  return {
    sql: joinsSql.replace(FLOOR_QTY_PLAN.joinsSql, () => floorStockJoinsSql('?')),
    bindParams: [storeId, storeId, storeId, storeId, ...bindParams],
  };
}
