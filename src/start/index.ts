import { wireAllocations } from './allocations.ts';
import { wireAppearance } from './appearance.ts';
import { wireAuth } from './auth.ts';
import { wireCatalog } from './catalog.ts';
import { wireDatabase } from './database.ts';
import { wireDevice } from './device.ts';
import { wireField } from './field.ts';
import { assertHooksHung } from './missing-hooks.ts';
import { wireOrders } from './orders.ts';
import { wireOutlets } from './outlets.ts';
import { wirePrinting } from './printing.ts';
import { wireRescue } from './rescue.ts';
import { wireReturns } from './returns.ts';
import { wireSettings } from './settings.ts';
import { wireStorage } from './storage.ts';
import { wireSupport } from './support.ts';
import { wireHealers, wireOlderSales, wireSyncEngine } from './sync.ts';
import { wireTill } from './till.ts';

/** A room joins the app with a file beside this one and a line here. They are wired in this order. */
const ROOMS = [
  wireAppearance,
  wireDatabase,
  wireStorage,
  wireAuth,
  wireSupport,
  wireDevice,
  wireOutlets,
  wireCatalog,
  wireTill,
  wireField,
  wireSyncEngine,
  wireOlderSales,
  wireAllocations,
  wireOrders,
  wireReturns,
  wireHealers,
  wireRescue,
  wirePrinting,
  wireSettings,
];

/** Runs once, before the first screen. */
export function wireApp(): void {
  for (const wire of ROOMS) wire();
  assertHooksHung();
}
