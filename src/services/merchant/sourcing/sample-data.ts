// The sourcing desk is a mock-up: these are all the sellers, goods and earlier purchases it knows. Amounts are cedis.
import { dollarsToCents, formatCurrency } from '#lib/money.ts';

/**
 * The keys are also the type of a seller's role, so a new role needs its label here before a
 * seller can have it.
 */
const ROLES = { wholesaler: 'Wholesaler', distributor: 'Distributor', manufacturer: 'Manufacturer' };
/**
 * The keys double as the type of a purchase's status, in the same way.
 */
const STATUSES = {
  placed: 'Placed',
  in_transit: 'In transit',
  delivered: 'Delivered',
  receive_pending: 'To be received',
  received: 'Received',
};

export interface SourcingSeller {
  id: string;
  name: string;
  role: keyof typeof ROLES;
  blurb: string;
  /**
   * Region names, compared letter by letter with NEAR_ME_REGION, so a different spelling drops the
   * seller from the nearby offers.
   */
  serves: string[];
  etaDays: number;
  rating: number;
  area: string;
}

export interface SourcingProduct {
  id: string;
  name: string;
  brand: string;
  category: string;
  packHint: string;
  barcode: string;
  /** The suggested retail price. */
  srpGhs?: number;
  imageUrl?: string;
  discountPct?: number;
  /**
   * Each stack has its own price, least order and retail price, all for one of that unit: rice
   * costs 520 by the bale and 108 by the bag.
   */
  uomStacks?: { id: string; name: string; unitPriceGhs: number; moq: number; srpGhs: number }[];
}

export interface SourcingOffer {
  id: string;
  sellerId: string;
  productId: string;
  packLabel: string;
  /**
   * The price of one whole pack, not of a piece in it: 520 buys a bale of 5.
   */
  unitPriceGhs: number;
  /** The least that can be ordered, in packs. */
  moq: number;
  inStock: boolean;
  perBaseHint: string;
}

export interface SourcingPurchase {
  id: string;
  sellerId: string;
  status: keyof typeof STATUSES;
  /**
   * A date without a time, as in 2026-03-12; purchasesOf cuts its timestamp to the same ten
   * characters.
   */
  placedAt: string;
  totalGhs: number;
  warehouseId: string;
  /**
   * Finished text, not a link to the lines, so a later change of a product's name does not reach
   * it.
   */
  lineSummary: string;
  deliveryCode?: string;
}

/**
 * Amounts here are whole cedis with decimals, while formatCurrency is given hundredths, hence the
 * conversion first.
 */
export const formatGhs = (amount: number): string => formatCurrency(dollarsToCents(amount), 'GHS');
export const roleLabel = (role: SourcingSeller['role']): string => ROLES[role];
export const statusLabel = (status: SourcingPurchase['status']): string => STATUSES[status];

/**
 * The earlier purchases refer to these ids, so one cannot be renamed without the other.
 */
export const MOCK_WAREHOUSES = [
  { id: 'wh-spintex', name: 'Spintex Warehouse' },
  { id: 'wh-kaneshie', name: 'Kaneshie Store Room' },
];

const SELLERS: SourcingSeller[] = [
  {
    id: 'okaishie',
    name: 'Adjei & Daughters — Okaishie',
    role: 'wholesaler',
    blurb: 'Provisions by the carton, packed the same day.',
    serves: ['Greater Accra', 'Central'],
    etaDays: 2,
    rating: 4.7,
    area: 'Okaishie, Accra',
  },
  {
    id: 'harbour',
    name: 'Harbour Lane Supply — Tema',
    role: 'distributor',
    blurb: 'Dry goods and drinks straight from the port.',
    serves: ['Greater Accra', 'Volta', 'Eastern'],
    etaDays: 3,
    rating: 4.4,
    area: 'Community 1, Tema',
  },
  {
    id: 'kaase',
    name: 'Kaase Mills — Kumasi',
    role: 'manufacturer',
    blurb: 'Mills its own rice and gari, and presses its own oil.',
    serves: ['Ashanti', 'Bono'],
    etaDays: 4,
    rating: 4.8,
    area: 'Kaase, Kumasi',
  },
];

/**
 * The first stack of rice and of milk repeats the price and least order of the cheapest offer, 520
 * with 4 and 180 with 6. They are written out twice, so a change of one needs the other. A product
 * without a suggested price, such as the tomato paste, simply leaves it out.
 */
export const MOCK_PRODUCTS: SourcingProduct[] = [
  {
    id: 'rice',
    name: 'Jasmine rice 5 kg',
    brand: 'Aveyime Gold',
    category: 'Grains',
    packHint: 'Bale of 5',
    barcode: '2000000041018',
    srpGhs: 640,
    discountPct: 5,
    uomStacks: [
      { id: 'bale', name: 'Bale of 5', unitPriceGhs: 520, moq: 4, srpGhs: 640 },
      { id: 'bag', name: 'Bag', unitPriceGhs: 108, moq: 20, srpGhs: 128 },
    ],
  },
  {
    id: 'oil',
    name: 'Vegetable oil 1 L',
    brand: 'Sunpress',
    category: 'Cooking',
    packHint: 'Carton of 12',
    barcode: '2000000041025',
    srpGhs: 540,
  },
  {
    id: 'milk',
    name: 'Evaporated milk 160 g',
    brand: 'Morning Hill',
    category: 'Dairy',
    packHint: 'Carton of 24',
    barcode: '2000000041032',
    srpGhs: 228,
    uomStacks: [
      { id: 'carton', name: 'Carton of 24', unitPriceGhs: 180, moq: 6, srpGhs: 228 },
      { id: 'tray', name: 'Tray of 6', unitPriceGhs: 48, moq: 12, srpGhs: 57 },
    ],
  },
  {
    id: 'tomato',
    name: 'Tomato paste 70 g',
    brand: 'Akomadan Red',
    category: 'Cooking',
    packHint: 'Carton of 50',
    barcode: '2000000041049',
    discountPct: 10,
  },
  {
    id: 'water',
    name: 'Still water 750 ml',
    brand: 'Ridge Spring',
    category: 'Drinks',
    packHint: 'Pack of 16',
    barcode: '2000000041056',
    srpGhs: 56,
  },
  {
    id: 'gari',
    name: 'Fine gari 2 kg',
    brand: 'Kaase',
    category: 'Grains',
    packHint: 'Sack of 10',
    barcode: '2000000041063',
    srpGhs: 350,
  },
];

/**
 * Builds an offer from the size of its pack. The id joins seller and product, as in harbour-rice,
 * so a seller can have only one offer for a product before ids clash in the cart.
 */
function offer(
  sellerId: string,
  productId: string,
  pack: string,
  holds: number,
  unitPriceGhs: number,
  moq: number,
): SourcingOffer {
  // A pack of 5 at 520 comes to 104 for each piece.
  const perBaseHint = `${formatGhs(unitPriceGhs / holds)} each`;
  return {
    id: `${sellerId}-${productId}`,
    sellerId,
    productId,
    packLabel: `${pack} of ${holds}`,
    unitPriceGhs,
    moq,
    inStock: true,
    perBaseHint,
  };
}

/** The cheapest first. */
const OFFERS = [
  offer('harbour', 'rice', 'Bale', 5, 520, 4),
  offer('okaishie', 'rice', 'Bale', 5, 535, 2),
  offer('kaase', 'rice', 'Bale', 5, 528, 10),
  offer('okaishie', 'oil', 'Carton', 12, 444, 3),
  offer('kaase', 'oil', 'Carton', 12, 420, 8),
  offer('okaishie', 'milk', 'Carton', 24, 180, 6),
  { ...offer('harbour', 'milk', 'Carton', 24, 186, 10), inStock: false },
  offer('okaishie', 'tomato', 'Carton', 50, 165, 5),
  offer('harbour', 'tomato', 'Carton', 50, 158, 12),
  offer('harbour', 'water', 'Pack', 16, 38, 20),
  offer('kaase', 'gari', 'Sack', 10, 260, 3),
].sort((a, b) => a.unitPriceGhs - b.unitPriceGhs);

/**
 * Newest first. The totals are written out but agree with the offers: 40 × 38 is 1520, and 6 × 180
 * plus 3 × 444 is 2412. A change of an offer's price therefore leaves these behind unless they are
 * changed too.
 */
export const MOCK_PURCHASES: SourcingPurchase[] = [
  {
    id: 'po-1044',
    sellerId: 'harbour',
    status: 'in_transit',
    placedAt: '2026-03-12',
    totalGhs: 1520,
    warehouseId: 'wh-spintex',
    lineSummary: 'Still water 750 ml ×40',
    deliveryCode: '482915',
  },
  {
    id: 'po-1043',
    sellerId: 'okaishie',
    status: 'receive_pending',
    placedAt: '2026-03-10',
    totalGhs: 2412,
    warehouseId: 'wh-spintex',
    lineSummary: 'Evaporated milk 160 g ×6 · Vegetable oil 1 L ×3',
    deliveryCode: '730264',
  },
  {
    id: 'po-1042',
    sellerId: 'kaase',
    status: 'delivered',
    placedAt: '2026-03-04',
    totalGhs: 5280,
    warehouseId: 'wh-kaneshie',
    lineSummary: 'Jasmine rice 5 kg ×10',
  },
  {
    id: 'po-1041',
    sellerId: 'okaishie',
    status: 'received',
    placedAt: '2026-02-24',
    totalGhs: 825,
    warehouseId: 'wh-kaneshie',
    lineSummary: 'Tomato paste 70 g ×5',
  },
];

/**
 * Undefined for an unknown id, as in productById; the cart then shows the seller's id, or Item for
 * a product.
 */
export const sellerById = (id: string) => SELLERS.find((seller) => seller.id === id);
export const productById = (id: string) => MOCK_PRODUCTS.find((product) => product.id === id);
/**
 * Filtering keeps the order of OFFERS, so the result is still cheapest first.
 */
export const offersForProduct = (id: string) => OFFERS.filter(({ productId }) => productId === id);
export const offersForSeller = (id: string) => OFFERS.filter(({ sellerId }) => sellerId === id);
/**
 * Takes the first offer and so depends on that sorting: rice gives the harbour's 520. It is
 * undefined when nobody offers the product.
 */
export const lowestOffer = (productId: string): SourcingOffer | undefined => offersForProduct(productId)[0];
