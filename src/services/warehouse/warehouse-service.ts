// Warehouse stock moves on the cloud only, and each answer is mirrored here at once. Units and volume prices are the
// exception: they are written on the device first.
import { createGlobalUnit, getGlobalUnits, updateGlobalUnit } from '../catalog/global-units.ts';
import * as consignments from './consignments.ts';
import { getProductPriceTiers, saveProductPriceTiers } from './price-tiers.ts';
import { adjustStock } from './server-adjustments.ts';
import { createSupplier, getSuppliers } from './suppliers.ts';
import * as transfers from './transfers.ts';
import * as unitStacks from './unit-stacks.ts';
import * as warehouses from './warehouses.ts';

export const warehouseService = {
  ...warehouses,
  getSuppliers,
  createSupplier,
  getGlobalUnits,
  createGlobalUnit,
  updateGlobalUnit,
  ...consignments,
  ...transfers,
  adjustStock,
  ...unitStacks,
  getProductPriceTiers,
  saveProductPriceTiers,
};
