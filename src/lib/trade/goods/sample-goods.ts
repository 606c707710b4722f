// What an outlet without goods can be tried with.

export type SampleProduct = [name: string, priceCents: number, stock: number, sku: string];

/**
 * Price and stock are plain numbers side by side, so the type check would not notice them swapped:
 * in the soft drink's row, 350 is the price in cents and 100 the stock. Each SKU occurs once in
 * the list.
 */
export const SAMPLE_SHELVES: [name: string, description: string, samples: SampleProduct[]][] = [
  [
    'Beverages',
    'Drinks and refreshments',
    [
      ['Bottled Water (500ml)', 500, 50, 'BEV-001'],
      ['Orange Juice (1L)', 1500, 25, 'BEV-002'],
      ['Soft Drink (350ml)', 350, 100, 'BEV-003'],
    ],
  ],
  [
    'Snacks',
    'Quick bites and treats',
    [
      ['Plantain Chips', 800, 40, 'SNK-001'],
      ['Ghana Chocolate Bar', 1200, 30, 'SNK-002'],
    ],
  ],
  [
    'Household',
    'Home essentials and supplies',
    [
      ['Multi-Surface Cleaner (1L)', 2000, 15, 'HH-001'],
      ['Laundry Detergent (2kg)', 3200, 20, 'HH-002'],
    ],
  ],
];
