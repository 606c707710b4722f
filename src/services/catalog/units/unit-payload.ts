/** A setting that is left out stays as it is stored. */
export interface UnitSettings {
  posEnabled?: boolean;
  marketplaceEnabled?: boolean;
  isFractional?: boolean;
  minSellQuantity?: number | null;
  maxSellQuantity?: number | null;
  buyCostCents?: number | null;
}

export interface SellingUnit extends UnitSettings {
  uomId: string;
  displayName: string;
  conversionFactor: number;
  sellPriceCents: number;
  /** Costs what it holds, also once the base unit's price changes. Where this is left out it stays as it is stored. */
  isPriceAutomatic?: boolean;
  allowBuying?: boolean;
  allowSelling?: boolean;
}

/** How a product is bought and sold, as every editor of units hands it over. */
export interface UomConfiguratorPayload {
  baseUomId: string;
  basePriceCents: number;
  /** May be the base unit itself. */
  purchaseUnit: { uomId: string; conversionFactor: number; buyCostCents: number | null } | null;
  sellingUnits: SellingUnit[];
  baseAdvanced?: UnitSettings;
}

/** Why a form cannot be saved, as its alert says it. */
export interface Problem {
  title: string;
  message: string;
}

export function buildDefaultBaseStackPayload(product: {
  baseUomId: string;
  priceCents: number;
  costCents: number | null;
}): UomConfiguratorPayload {
  const { baseUomId, priceCents, costCents } = product;
  return {
    baseUomId,
    basePriceCents: priceCents,
    purchaseUnit: costCents === null ? null : { uomId: baseUomId, conversionFactor: 1, buyCostCents: costCents },
    sellingUnits: [],
  };
}
