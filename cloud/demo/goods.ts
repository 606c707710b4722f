/** The name of a unit, the base units in it, and its price. */
export type Pack = [unit: string, size: number, priceCents: number];

/**
 * One row of SHELVES, read by position: the mapping below destructures it in this order, and since
 * price, cost and stock are all numbers, swapping two of them would still compile. Price and cost
 * are for one base unit, while a pack's price is for the whole pack: NP-101 costs 3200 a bag but
 * 62000 for a bale of 20, not 64000. Stock may be a fraction for loose goods, such as 180.5
 * kilograms, and a row without packs, such as NP-103, just ends after its stock.
 */
type Entry = [sku: string, name: string, unit: string, price: number, cost: number, stock: number, ...packs: Pack[]];

/** By shelf label. Prices are pesewas with tax; stock is Adum's floor in base units, after the past sales. */
const SHELVES: Record<string, Entry[]> = {
  'Rice and grains': [
    ['NP-101', 'Perfumed rice 1 kg', 'Bag', 3200, 2750, 240, ['Bale', 20, 62000]],
    ['NP-102', 'Perfumed rice 5 kg', 'Bag', 15500, 13600, 90, ['Bale', 5, 76000]],
    ['NP-103', 'Perfumed rice 25 kg', 'Bag', 72000, 65500, 34],
    ['NP-104', 'Local brown rice 5 kg', 'Bag', 13500, 11600, 28],
    ['NP-105', 'Gari, loose', 'Kilogram', 1400, 1050, 180.5, ['Olonka', 2.5, 3400], ['Sack', 50, 62000]],
    ['NP-106', 'Black-eyed beans, loose', 'Kilogram', 2200, 1750, 96.25, ['Olonka', 2.5, 5300]],
    ['NP-107', 'White maize, loose', 'Kilogram', 900, 640, 310, ['Olonka', 2.5, 2100], ['Sack', 100, 82000]],
    ['NP-108', 'Groundnuts, shelled, loose', 'Kilogram', 3600, 2900, 44.5, ['Olonka', 2.5, 8700]],
  ],
  'Flour and baking': [
    ['NP-109', 'Wheat flour 1 kg', 'Bag', 1900, 1600, 130, ['Bale', 10, 18200]],
    ['NP-110', 'Bread flour 50 kg', 'Bag', 62000, 57000, 12],
    ['NP-111', 'Baking powder 100 g', 'Tin', 900, 650, 60, ['Box', 12, 10000]],
    ['NP-112', 'Dry yeast 11 g', 'Sachet', 300, 190, 400, ['Box', 50, 13500]],
  ],
  'Oils and spreads': [
    ['NP-113', 'Vegetable oil 1 L', 'Bottle', 4200, 3650, 144, ['Carton', 12, 48500]],
    ['NP-114', 'Vegetable oil 5 L', 'Gallon', 19500, 17400, 40, ['Carton', 4, 76500]],
    ['NP-115', 'Red palm oil 1 L', 'Bottle', 3300, 2700, 72, ['Carton', 12, 38000]],
    ['NP-116', 'Margarine 250 g', 'Tub', 1450, 1180, 96, ['Carton', 24, 33000]],
  ],
  'Tins and sauces': [
    ['NP-117', 'Tomato paste 70 g', 'Sachet', 350, 270, 900, ['Carton', 50, 16500]],
    ['NP-118', 'Tomato paste 400 g', 'Tin', 1500, 1240, 192, ['Carton', 24, 34500]],
    ['NP-119', 'Sardines in oil 125 g', 'Tin', 1600, 1320, 300, ['Carton', 50, 76000]],
    ['NP-120', 'Mackerel in tomato 155 g', 'Tin', 1350, 1100, 350, ['Carton', 50, 64500]],
    ['NP-121', 'Corned beef 340 g', 'Tin', 4600, 3950, 72, ['Carton', 24, 107000]],
    ['NP-122', 'Baked beans 400 g', 'Tin', 1800, 1450, 7, ['Carton', 24, 41500]],
    ['NP-123', 'Shito 330 g', 'Jar', 3800, 2950, 48, ['Carton', 12, 44000]],
  ],
  'Milk, tea and cocoa': [
    ['NP-124', 'Evaporated milk 160 g', 'Tin', 900, 760, 480, ['Carton', 48, 41800]],
    ['NP-125', 'Milk powder 14 g', 'Sachet', 250, 195, 1600, ['Roll', 10, 2400], ['Carton', 160, 37000]],
    ['NP-126', 'Milk powder 400 g', 'Tin', 7800, 6900, 36, ['Carton', 12, 91500]],
    ['NP-127', 'Cocoa drink 20 g', 'Sachet', 300, 230, 1200, ['Roll', 10, 2900]],
    ['NP-128', 'Cocoa drink 400 g', 'Tin', 6500, 5700, 60, ['Carton', 12, 76000]],
    ['NP-129', 'Instant coffee 50 g', 'Tin', 3200, 2700, 40, ['Carton', 24, 74500]],
    ['NP-130', 'Tea, 25 bags', 'Packet', 1300, 1000, 84, ['Carton', 24, 30000]],
    ['NP-131', 'Oats 500 g', 'Packet', 2900, 2400, 48, ['Carton', 12, 33800]],
  ],
  'Sugar and spices': [
    ['NP-132', 'White sugar, loose', 'Kilogram', 1500, 1250, 220, ['Sack', 50, 71500]],
    ['NP-133', 'Cube sugar 500 g', 'Packet', 1600, 1300, 60, ['Carton', 20, 30500]],
    ['NP-134', 'Iodated salt 500 g', 'Packet', 400, 260, 200, ['Bale', 20, 7400]],
    ['NP-135', 'Seasoning cubes, 50', 'Packet', 1700, 1380, 120, ['Carton', 24, 39500]],
    ['NP-136', 'Curry powder 5 g', 'Sachet', 100, 60, 700, ['Dozen', 12, 1100]],
  ],
  'Noodles and pasta': [
    ['NP-137', 'Instant noodles 70 g', 'Packet', 450, 355, 1200, ['Carton', 40, 17200]],
    ['NP-138', 'Spaghetti 400 g', 'Packet', 1250, 1010, 260, ['Carton', 20, 24000]],
    ['NP-139', 'Macaroni 250 g', 'Packet', 850, 680, 0, ['Carton', 20, 16200]],
  ],
  'Biscuits and sweets': [
    ['NP-140', 'Cream crackers 200 g', 'Packet', 1100, 860, 96, ['Carton', 24, 25200]],
    ['NP-141', 'Digestive biscuits 250 g', 'Packet', 1500, 1200, 72, ['Carton', 24, 34500]],
    ['NP-142', 'Plantain chips 60 g', 'Packet', 700, 480, 150, ['Carton', 24, 15800]],
    ['NP-143', 'Toffee', 'Each', 20, 12, 2400, ['Jar', 200, 3600]],
  ],
  'Drinks and water': [
    ['NP-144', 'Drinking water 500 ml', 'Sachet', 50, 30, 1500, ['Bag', 30, 1100]],
    ['NP-145', 'Bottled water 750 ml', 'Bottle', 350, 240, 300, ['Pack', 15, 4800]],
    ['NP-146', 'Cola 350 ml', 'Bottle', 700, 560, 240, ['Crate', 24, 15800]],
    ['NP-147', 'Malt drink 330 ml', 'Bottle', 1000, 820, 192, ['Carton', 24, 22800]],
    ['NP-148', 'Fruit juice 1 L', 'Packet', 2600, 2150, 60, ['Carton', 12, 30000]],
    ['NP-149', 'Sobolo 500 ml', 'Bottle', 800, 500, 40],
  ],
  'Toiletries and baby': [
    ['NP-150', 'Toilet roll', 'Roll', 450, 350, 480, ['Pack', 10, 4200], ['Bale', 48, 19500]],
    ['NP-151', 'Bathing soap 150 g', 'Bar', 900, 720, 288, ['Carton', 72, 61500]],
    ['NP-152', 'Toothpaste 140 g', 'Tube', 1800, 1480, 96, ['Carton', 48, 82500]],
    ['NP-153', 'Toothbrush', 'Each', 600, 380, 120, ['Dozen', 12, 6600]],
    ['NP-154', 'Sanitary pads, 8', 'Packet', 1500, 1200, 96, ['Carton', 24, 34000]],
    ['NP-155', 'Diapers size 4, 30', 'Packet', 9500, 8300, 32, ['Carton', 4, 37200]],
  ],
  'Household and school': [
    ['NP-156', 'Laundry soap bar', 'Bar', 1200, 960, 160, ['Carton', 20, 23000]],
    ['NP-157', 'Washing powder 900 g', 'Packet', 3600, 3000, 84, ['Carton', 12, 42200]],
    ['NP-158', 'Bleach 500 ml', 'Bottle', 1300, 980, 48, ['Carton', 12, 15000]],
    ['NP-159', 'Mosquito coils, 10', 'Packet', 900, 680, 120, ['Carton', 60, 51000]],
    ['NP-160', 'Matches', 'Box', 100, 60, 600, ['Packet', 10, 900]],
    ['NP-161', 'Exercise book, 40 leaves', 'Each', 500, 360, 240, ['Dozen', 12, 5600]],
  ],
};

/**
 * Flattens the shelves into one list and keeps their order, so a good's position follows from
 * where its row stands; code that walks or indexes this list sees a different sequence when rows
 * move. The rest element gives `packs` as an empty array, not undefined, when a row has none. The
 * objects are built once at load and handed out as they are, so a change to one would show up at
 * every user of it.
 */
export const DEMO_GOODS = Object.entries(SHELVES).flatMap(([shelf, entries]) =>
  entries.map(([sku, name, unit, priceCents, costCents, stock, ...packs]) => ({
    shelf,
    sku,
    name,
    unit,
    priceCents,
    costCents,
    stock,
    packs,
  })),
);

/**
 * Derived from the mapping above, so a field added there is part of the type without a second
 * edit.
 */
export type DemoGood = (typeof DEMO_GOODS)[number];

/**
 * Looks a good up by its exact SKU and throws when there is none, so a mistyped SKU in a
 * hand-written sale stops the seeding at once instead of passing undefined along. Only SHELVES is
 * searched: the "GR-" products that grow.ts generates are not found here.
 */
export function demoGood(sku: string): DemoGood {
  const good = DEMO_GOODS.find((each) => each.sku === sku);
  if (!good) throw new Error(`The demo business does not sell ${sku}`);
  return good;
}

/** A unit of a good, the base unit among them. */
export function packOf({ unit, priceCents, packs }: DemoGood, name = unit): Pack {
  // The base unit is not listed among the packs, so it comes from the fallback with a size of 1.
  // For NP-105, "Olonka" gives 2.5 kilograms at 3400, and no name gives one Kilogram at 1400. A
  // name that matches no pack also ends up at the base unit, so the returned unit can differ from
  // the one asked for. Callers may pass undefined, which the default turns into the base unit.
  return packs.find(([pack]) => pack === name) ?? [unit, 1, priceCents];
}

/**
 * Appends the check digit of an EAN-13 barcode. The argument must be exactly twelve digits, which
 * is not tested here: callers pad their numbers to that length.
 */
export function ean13(twelveDigits: string): string {
  // Counting from zero, digits at odd positions weigh 3 and the others 1. For 603001700101 that is
  // 16 + 3 × 3 = 25.
  const sum = [...twelveDigits].reduce((total, digit, index) => total + Number(digit) * (index % 2 ? 3 : 1), 0);
  // The check digit lifts the sum to the next multiple of ten: 25 needs 5, giving 6030017001015.
  // The outer remainder matters when the sum already is one: NP-122 sums to 30, and without it
  // "10" would be appended and the code would have fourteen digits.
  return twelveDigits + ((10 - (sum % 10)) % 10);
}

/**
 * Goods weighed out have no barcode, and the wording of the name decides it: it must end in
 * "loose", as in "Gari, loose". For the others the last three digits of the SKU fill up the twelve
 * that ean13 needs, so two goods with the same ending would share a barcode.
 */
export const barcodeOf = ({ sku, name }: DemoGood): string | null =>
  name.endsWith('loose') ? null : ean13(`603001700${sku.slice(-3)}`);

/** What Tafo lists. */
export const TAFO_GOODS: [sku: string, priceCents: number, stock: number][] = [
  ['NP-101', 3400, 25],
  ['NP-113', 4500, 12],
  ['NP-117', 400, 90],
  ['NP-119', 1700, 36],
  ['NP-124', 1000, 48],
  ['NP-125', 300, 120],
  ['NP-127', 350, 80],
  ['NP-137', 500, 75],
  ['NP-142', 800, 20],
  ['NP-144', 60, 150],
  ['NP-146', 800, 30],
  ['NP-148', 2800, 10],
  ['NP-151', 1000, 24],
  ['NP-161', 600, 40],
];

/** The drawing under drawings/ that is a product's photo. */
export const PHOTOS: Record<string, string> = {
  'NP-101': 'rice-1kg',
  'NP-102': 'rice-5kg',
  'NP-103': 'rice-25kg',
  'NP-113': 'oil-1l',
  'NP-115': 'palm-oil',
  'NP-117': 'tomato-sachet',
  'NP-119': 'sardines',
  'NP-121': 'corned-beef',
  'NP-123': 'shito',
  'NP-124': 'milk-tin',
  'NP-125': 'milk-sachet',
  'NP-128': 'cocoa-tin',
  'NP-137': 'noodles',
  'NP-140': 'crackers',
  'NP-144': 'water-sachet',
  'NP-146': 'cola',
  'NP-147': 'malt',
  'NP-150': 'toilet-roll',
  'NP-156': 'soap',
  'NP-157': 'washing-powder',
};

/**
 * Holds just the units whose short form is not their lower-cased name. Keys must match the
 * spelling in SHELVES, capital included.
 */
const ABBREVIATIONS: Record<string, string> = {
  Kilogram: 'kg',
  Each: 'ea',
  Carton: 'ctn',
  Packet: 'pkt',
  Bottle: 'btl',
  Dozen: 'doz',
};

/**
 * "Carton" becomes "ctn", while "Olonka" has no entry and becomes "olonka". A new unit therefore
 * works without being added above.
 */
export const shortUnit = (name: string): string => ABBREVIATIONS[name] ?? name.toLowerCase();
